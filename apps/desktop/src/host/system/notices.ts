import type { DesktopBus } from './desktop-bus';

const SERVICE = 'org.freedesktop.Notifications';
const PATH = '/org/freedesktop/Notifications';
/** The notice decides how long it stays. */
const DEFAULT_TIME = -1;

export interface Notice {
  title: string;
  body: string;
  silent: boolean;
}
export type Notify = (notice: Notice, click: () => void) => void;

/** Notices of the desktop; where it has none, nothing happens. */
export function notices(bus: DesktopBus): Notify {
  const clicks = new Map<number, () => void>();
  bus.onSignal(SERVICE, ({ member, values }) => {
    const id = Number(values[0]);
    if (member === 'ActionInvoked') clicks.get(id)?.();
    if (member === 'ActionInvoked' || member === 'NotificationClosed') clicks.delete(id);
  });
  return (notice, click) => {
    const values = [
      'Varnok',
      0,
      '',
      notice.title,
      escaped(notice.body),
      ['default', 'Open'],
      hints(notice),
      DEFAULT_TIME,
    ];
    bus
      .call({ service: SERVICE, path: PATH, interface: SERVICE, member: 'Notify', signature: 'susssasa{sv}i', values })
      .then(([id]) => clicks.set(Number(id), click))
      .catch(() => undefined);
  };
}

function hints({ silent }: Notice) {
  return {
    'desktop-entry': { signature: 's', value: 'varnok' },
    'suppress-sound': { signature: 'b', value: silent },
  };
}

/** Bodies may hold markup, titles never. */
function escaped(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}
