import { keepBrowserDefaults, takeDefault } from './browser-defaults';

/* For frames of other sites and sandboxed ones: they get no bridge, and Chromium's own ways stay out as well. */
keepBrowserDefaults(() => undefined);
window.addEventListener('contextmenu', (event) => takeDefault(event), true);
