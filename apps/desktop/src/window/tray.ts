import type { WindowsOnly } from '../host/application-host';

export interface TrayOptions {
  windows: Pick<WindowsOnly, 'openTray'> | undefined;
  icon: string;
  showWindow: () => void;
  quit: () => void;
}

/** The icon through which a closed window comes back. Without one, closing really closes. */
export function createTray({ windows, icon, showWindow, quit }: TrayOptions): { close(): void } | undefined {
  try {
    return windows?.openTray(
      icon,
      'Varnok',
      [{ label: 'Open Varnok', run: showWindow }, 'separator', { label: 'Quit Varnok', run: quit }],
      showWindow,
    );
  } catch (error) {
    console.error('Could not create the Varnok tray icon', error);
    return undefined;
  }
}
