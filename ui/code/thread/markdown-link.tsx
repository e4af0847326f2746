import { isHttpUrl } from '@varnok/desktop/shared/web-address';
import { sendWindowEvent } from '@varnok/shell/lib/window-events';
import type { ComponentProps, MouseEvent } from 'react';
import { linkedPlace, resolveLinkPath } from '../files/link-path';

/** A link never leaves the page: web addresses and files open in the side panel, anything else does nothing. */
export function MarkdownLink({ directory, href, ...props }: ComponentProps<'a'> & { directory: string | undefined }) {
  const open = (event: MouseEvent) => {
    const isWeb = href !== undefined && isHttpUrl(href);
    if (isWeb && (event.ctrlKey || event.metaKey || event.shiftKey)) return;
    event.preventDefault();
    if (!href || href.startsWith('#')) return;
    if (isWeb) {
      sendWindowEvent('varnok:open-url', href);
      return;
    }
    const path = resolveLinkPath(href, directory);
    if (path) sendWindowEvent('varnok:open-file', linkedPlace(path, href));
  };
  return <a {...props} href={href} onClick={open} />;
}
