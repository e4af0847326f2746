import { ViewPlugin } from '@codemirror/view';

/**
 * Whoever comes by Tab on their way through the window leaves by the next one. It indents once they have pressed
 * another key or clicked.
 */
export const tabThrough = ViewPlugin.define(
  () => {
    const keys = { isTabDown: false };
    const note = ({ type, key }: KeyboardEvent) => {
      keys.isTabDown = type === 'keydown' && key === 'Tab';
    };
    window.addEventListener('keydown', note, true);
    window.addEventListener('keyup', note, true);
    const destroy = () => {
      window.removeEventListener('keydown', note, true);
      window.removeEventListener('keyup', note, true);
    };
    return { keys, destroy };
  },
  {
    eventObservers: {
      focus(_event, view) {
        // For so many milliseconds, or until another key.
        view.setTabFocusMode(this.keys.isTabDown ? Infinity : false);
      },
      mousedown: (_event, view) => view.setTabFocusMode(false),
    },
  },
);
