const SHORT = 2048;

/** Cuts a text that goes to a model. */
export const short = (text: string, most = SHORT): string => text.slice(0, most);

/** Why an action did not happen, in words that tell the agent what to do next. */
export class Failure extends Error {
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

const TAKE_SNAPSHOT = 'Take a snapshot before retrying.';

/** Those that several actions share. */
export const failures = {
  invalid: () => new Failure('invalid_command', 'Invalid browser command.'),
  unsupported: (type: string) =>
    new Failure('unsupported', `browser.${type} is not available in Varnok's browser yet.`),
  unavailable: () =>
    new Failure(
      'tab_unavailable',
      'This tab is closed or does not belong to the connected session. Call browser.tabs.list({}) and use an exact returned tabID.',
    ),
  closed: () =>
    new Failure('tab_closed', 'Browser tab was closed. Call browser.tabs.list({}) and choose an existing tabID.'),
  documentChanged: () =>
    new Failure(
      'document_changed',
      'The document changed before this operation ran. Call browser.tabs.list({}) and browser.snapshot({tabID}) for fresh refs, then reconsider the action.',
    ),
  stillLoading: () =>
    new Failure(
      'timeout',
      'The page is still loading. Use browser.wait with a longer timeout or take a snapshot to see its state.',
    ),
  noText: (gone: boolean, timeoutMs: number) =>
    new Failure(
      'timeout',
      `browser.wait for text${gone ? ' to disappear' : ''} timed out after ${timeoutMs} ms. ${TAKE_SNAPSHOT}`,
    ),
  staleRef: () =>
    new Failure(
      'stale_ref',
      "Element ref is stale or belongs to another tab. Call browser.snapshot({tabID}) and use a ref from that tab's newest snapshot.",
    ),
  goneElement: () =>
    new Failure('stale_ref', 'Element is no longer available. Call browser.snapshot({tabID}) and use a fresh ref.'),
  notInTree: () =>
    new Failure(
      'stale_ref',
      'Element is absent from the accessibility snapshot. Take a snapshot without ref and choose a returned ref.',
    ),
  noArea: () =>
    new Failure('not_visible', 'Element has no visible area. Take a fresh snapshot and choose a visible element.'),
  filesWanted: () =>
    new Failure(
      'needs_user',
      'This asks for files, and only the user can choose them. Ask the user to click it in the browser tab.',
    ),
  refusedURL: () => new Failure('blocked_url', "Varnok's browser opens HTTP/HTTPS pages and about:blank."),
};
