import { isPlainObject } from '@varnok/desktop/shared/values';

let availability: Promise<boolean> | undefined;

/** Asked once for the page; only an answer counts, so that a lost connection is tried again. */
export function checkDictationAvailable(): Promise<boolean> {
  availability ??= fetch('/api/chat/models', { cache: 'no-store' })
    .then(async (answer) => {
      // How the shell answers when it can't reach the service.
      if (answer.status === 503) throw new Error('Lost connection');
      if (!answer.ok) return false;
      const models: unknown = await answer.json();
      return isPlainObject(models) && Boolean(models.dictationAvailable);
    })
    .catch(() => {
      availability = undefined;
      return false;
    });
  return availability;
}
