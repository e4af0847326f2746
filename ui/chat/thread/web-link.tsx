import { isHttpUrl } from '@varnok/desktop/shared/web-address';
import { Icon } from '@varnok/shell/kit/icon';
import { openMenu } from '@varnok/shell/menu/menu-store';
import type { MouseEvent, ReactNode } from 'react';

/**
 * A link to the web. Encrypted addresses open in the system's browser, which takes no
 * others from here: those are shown, to be copied. What is no web address is plain text.
 */
export function WebLink({ href, children }: { href: string | undefined; children?: ReactNode }) {
  if (!href || !isHttpUrl(href)) return children;
  const showAddress = (event: MouseEvent<HTMLAnchorElement>) => {
    if (/^https:/i.test(href)) return;
    event.preventDefault();
    const copy = () => navigator.clipboard.writeText(href).catch(() => undefined);
    openMenu({
      label: 'Link',
      header: href,
      from: event.currentTarget,
      place: { rect: event.currentTarget.getBoundingClientRect(), align: 'start' },
      items: [{ label: 'Copy link', icon: <Icon name="copy" size={14} />, run: copy }],
    });
  };
  return (
    <a href={href} target="_blank" rel="noopener noreferrer" onClick={showAddress}>
      {children}
    </a>
  );
}
