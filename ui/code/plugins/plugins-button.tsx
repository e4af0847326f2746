import { Icon } from '@varnok/shell/kit/icon';
import { useState, useSyncExternalStore } from 'react';
import { appCatalog, subscribeAppCatalog } from '../apps/app-catalog';
import { AppMark } from '../apps/app-mark';
import { BRAND_MARKS } from '../apps/brand-marks';
import './plugins-button.css';

const MARQUEE_APPS = [
  'linear',
  'gmail',
  'notion',
  'slack',
  'github',
  'googlecalendar',
  'googledrive',
  'figma',
  'googlesheets',
  'jira',
  'dropbox',
  'vercel',
  'sentry',
];
const ROWS = 7;
/** Neighbours in one row are apart in the next. */
const SHIFT = 5;

/** Leads to Plugins. Logos pass behind its end while the pointer or the keyboard is on it. */
export function PluginsNavButton({ active, open }: { active: boolean; open: () => void }) {
  // Hundreds of pictures that the start of the page needn't wait for.
  const [isUsed, setUsed] = useState(false);
  const use = () => setUsed(true);
  return (
    <button
      type="button"
      className="row plugins-button"
      aria-current={active ? 'page' : undefined}
      onPointerEnter={use}
      onFocus={use}
      onClick={() => open()}
    >
      <Icon name="puzzle" />
      <span className="cut">Plugins</span>
      {isUsed && <DriftingLogos />}
    </button>
  );
}

/** Null for the built-in picture. */
function logoOf(id: string): string | null | undefined {
  if (BRAND_MARKS.has(id)) return null;
  const service = document.documentElement.dataset.logoOrigin;
  return service && `${service}/api/${id}`;
}

function DriftingLogos() {
  // Only apps that have a picture: most get theirs from a service.
  const shown = useSyncExternalStore(subscribeAppCatalog, () =>
    MARQUEE_APPS.filter((id) => logoOf(id) !== undefined || appCatalog.storedLogo(id)).join(' '),
  ).split(' ');
  const rows = Array.from({ length: ROWS }, (_, row) =>
    MARQUEE_APPS.map((_id, at) => shown[(at + SHIFT * row) % shown.length] ?? ''),
  );
  const tile = (
    <span>
      {rows.map((ids, row) => (
        <span key={row}>
          {ids.map((id, at) => (
            <AppMark key={at} id={id} logo={logoOf(id)} eager />
          ))}
        </span>
      ))}
    </span>
  );
  return (
    <span className="drift" aria-hidden="true">
      <span>
        {tile}
        {tile}
      </span>
    </span>
  );
}
