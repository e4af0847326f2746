import { readTemporaryChat } from '../lib/chat-session';
import { persistent, perWindow, storedKeys, windowKeys } from '../lib/storage';
import { normalizeChatRoute, pathOf } from './routes';

/** Where Chat and Create are come back to. A temporary chat's route lives here alone, never in storage. */
const remembered = { user: '', chat: '/chat', create: '/create' };

/** Takes up where this user left Chat: in a temporary chat that still lives, else in the stored one. */
export function loadReturnRoutes(user: string) {
  if (user !== remembered.user) remembered.create = '/create';
  remembered.user = user;
  const temporary = readTemporaryChat(user);
  const chat = temporary && temporary.expires > Date.now() ? `/chat?c=${temporary.id}` : null;
  remembered.chat = chat ?? normalizeChatRoute(perWindow.read(windowKeys.chatReturn + user)) ?? '/chat';
}

const isTemporary = (route: string) => route === `/chat?c=${readTemporaryChat(remembered.user)?.id}`;

export function rememberChatRoute(route: string) {
  const chat = normalizeChatRoute(route);
  if (!chat) return;
  remembered.chat = chat;
  if (!isTemporary(chat)) perWindow.write(windowKeys.chatReturn + remembered.user, chat);
}

/** For the next start, when a temporary chat will be over. */
export const storeLastRoute = (route: string) =>
  persistent.write(storedKeys.route, isTemporary(route) ? '/chat' : route);

/** Notes a route that is shown or being left, path and query. */
export function rememberRoute(route: string) {
  const path = pathOf(route);
  if (path === '/chat') rememberChatRoute(normalizeChatRoute(route) ?? '/chat');
  if (path === '/create') remembered.create = route;
}

/** For the product menus: a product's route as the user left it. */
export function returnRoute(route: string): string {
  if (route === '/chat') return remembered.chat;
  if (route === '/create') return remembered.create;
  return route;
}
