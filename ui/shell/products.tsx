import { lazy } from 'react';

// The products, each a chunk of its own that loads with its first route.
export const ChatScreen = lazy(() => import('@varnok/chat/chat-screen'));
export const CodeApp = lazy(() => import('@varnok/code/workspace/code-app'));
export { CreateCanvas } from '@varnok/create/create-canvas';
