import type { MenuItem } from '../host/application-host';

/** The menu bar. Without zoom and, for users, without reload: those chords belong to the page. */
export function applicationMenu(packaged: boolean, mac: boolean): MenuItem[] {
  const reload: (MenuItem | 'separator')[] = [
    { standard: 'reload' },
    { standard: 'forceReload' },
    { standard: 'toggleDeveloperTools' },
    'separator',
  ];
  return [
    { standard: mac ? 'applicationMenu' : 'fileMenu' },
    { standard: 'editMenu' },
    { label: 'View', items: [...(packaged ? [] : reload), { standard: 'toggleFullScreen' }] },
    {
      label: 'Window',
      items: [
        { standard: 'minimize' },
        { standard: 'zoomWindow' },
        ...(mac ? (['separator', { standard: 'bringAllToFront' }] as const) : []),
      ],
    },
  ];
}
