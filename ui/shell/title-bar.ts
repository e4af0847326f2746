/** The window's own buttons lying over the page, where a window has no title bar. */
interface ControlsOverlay extends EventTarget {
  visible: boolean;
  getTitlebarAreaRect: () => DOMRect;
}

declare global {
  interface Navigator {
    readonly windowControlsOverlay?: ControlsOverlay;
  }
}

/** The part of the title bar the page draws in, beside the window's buttons. */
export function titleBarArea(): DOMRect | null {
  const overlay = navigator.windowControlsOverlay;
  return overlay?.visible ? overlay.getTitlebarAreaRect() : null;
}

/** Tells the styles how much room the window's buttons take, now and after every change. */
export function followTitleBar() {
  const apply = () => {
    const area = titleBarArea();
    const { style } = document.documentElement;
    const controls = area && area.width > 0 ? Math.max(0, innerWidth - area.right) : 0;
    style.setProperty('--desktop-controls-width', `${controls}px`);
    if (area && area.height > 0) style.setProperty('--desktop-titlebar-height', `${area.height}px`);
  };
  apply();
  navigator.windowControlsOverlay?.addEventListener('geometrychange', apply);
  window.addEventListener('resize', apply);
}
