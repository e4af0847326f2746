import { desktop } from '../bridge';

/** Appshots and the Computer exist there only. */
export const isWindows = () => desktop?.platform === 'win32';
