import { type CodeAppearance, defaultCodeAppearance, readCodeAppearance } from '@varnok/desktop/shared/code-appearance';
import { sendWindowEvent } from './window-events';

/** The appearance in force. The shell writes it into the page, a confirmed change writes it anew. */
export function currentCodeAppearance(): CodeAppearance {
  try {
    return readCodeAppearance(JSON.parse(decodeURIComponent(document.documentElement.dataset.codeAppearance ?? '')));
  } catch {
    return { ...defaultCodeAppearance };
  }
}

export function publishCodeAppearance(appearance: CodeAppearance) {
  document.documentElement.dataset.codeAppearance = encodeURIComponent(JSON.stringify(appearance));
  sendWindowEvent('varnok-code-appearance');
}
