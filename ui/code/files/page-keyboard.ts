import { createContext } from 'react';

/**
 * A page of the side panel that can be written in asks this once it is there. The keyboard is for it when
 * the user brought it up, not when it came back with the window, for an agent, or in place of another one.
 */
export const PageKeyboard = createContext((): boolean => true);
