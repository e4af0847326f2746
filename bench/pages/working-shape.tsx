/*
 * Mounts the working shape alone on a page; `show(true)` puts it up and `show(false)` renders
 * nothing in its place.
 */
import '@varnok/shell/tokens.css';
import '@varnok/shell/base.css';
import { WorkingShape } from '@varnok/code/thread/working-shape';
import { createRoot } from 'react-dom/client';

const root = createRoot(document.getElementById('root') ?? document.body);
const show = (isWorking: boolean) => root.render(isWorking && <WorkingShape state="Thinking…" />);

Object.assign(window, { show });
