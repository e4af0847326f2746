/*
 * Builds the context menu of a shown failure and the text it copies; where keepNativeMenu holds
 * for the event, there is no menu of its own.
 */
import { Icon } from '../kit/icon';
import { contextMenuHandler, keepNativeMenu } from '../menu/menu-store';
import type { ChatError } from './error-kinds';

/** For `onContextMenu` of an element that shows the failure: copies what support asks for. */
export function errorDetailsMenu(error: ChatError) {
  return contextMenuHandler((event) =>
    keepNativeMenu(event)
      ? null
      : {
          label: 'Error',
          items: [
            {
              label: 'Copy error details',
              icon: <Icon name="copy" size={14} />,
              run: () => navigator.clipboard.writeText(errorDetails(error)).catch(() => {}),
            },
          ],
        },
  );
}

export function errorDetails({ kind, status, reset }: ChatError): string {
  // Missing fields are filtered out, so they leave no blank lines: a timeout with status 504 and
  // no reset gives three.
  return ['Varnok', `Cause: ${kind}`, status && `HTTP: ${status}`, reset && `Reset: ${reset}`]
    .filter(Boolean)
    .join('\n');
}
