/** One sentence for each way a model or the service can fail. */
export const chatErrorMessages = {
  busy: 'The model is busy. Try again shortly.',
  unavailable: 'This model is temporarily unavailable. Try again later or choose another model.',
  retired: 'This model is no longer available. Choose another model.',
  effort: 'This reasoning level is unavailable. Choose a different level.',
  offline: 'You’re offline. Check your connection and try again.',
  connection: 'Couldn’t connect to Varnok. Try again shortly.',
  timeout: 'The model took too long to respond. Try again.',
  interrupted: 'The response was interrupted. Try again.',
  recovery: 'The task was interrupted. You can resume where it stopped.',
  context: 'This conversation has reached its context limit. Start a new session.',
  size: 'This message is too large. Shorten it or remove some attachments.',
  attachment: 'An attachment is no longer available. Attach it again.',
  vision: 'This model doesn’t support images. Remove them or choose another model.',
  compact: 'Couldn’t compact the conversation. Try again.',
  signin: 'Your session has expired. Sign in again.',
  quota: 'You’ve reached your weekly limit.',
  usage: 'Couldn’t verify your usage. Try again shortly.',
  unrecorded: 'Weekly usage could not be verified. Review the unrecorded usage before continuing.',
  uncertain: 'Delivery couldn’t be confirmed. Check the conversation before retrying.',
  request: 'The request couldn’t be processed. Try again.',
  internal: 'Something went wrong on our end. Try again shortly.',
  unknown: 'Something went wrong. Try again.',
} as const;

/**
 * The keys of chatErrorMessages are the only list of kinds. A new entry there also brings a code
 * with `varnok_` before its name and makes its sentence recognisable. Renaming a key changes that
 * code too, so a failure that still carries the old one is no longer found by it.
 */
export type ErrorKind = keyof typeof chatErrorMessages;

/**
 * classifyChatError fills `kind`, and `status` and `reset` only where they hold; it never sets
 * `cause`. chatErrorText reads `kind` and `reset` alone, so whoever wants `cause` shown must pass
 * it on separately.
 */
export interface ChatError {
  kind: ErrorKind;
  /** HTTP status, 400 to 599. */
  status?: number;
  /** When the weekly limit starts anew: ISO 8601 in UTC. */
  reset?: string;
  /** What happened and what to do, by whoever noticed it: it tells more than the sentence for the kind. */
  cause?: string;
}

/**
 * The cast is needed because Object.entries types keys as plain strings. Both maps below are built
 * from this list while the module loads, so it must stand before them. In errorCodes its entries
 * come last and would replace an equal code written by hand; in kindOfSentence two kinds with the
 * same sentence would leave only the later one.
 */
const kinds = Object.entries(chatErrorMessages) as [ErrorKind, string][];

/** Codes, types and names that a failure may carry. */
export const errorCodes: ReadonlyMap<unknown, ErrorKind> = new Map<unknown, ErrorKind>([
  ['varnok_image_unavailable', 'attachment'],
  ['varnok_model_busy', 'busy'],
  ['rate_limit_exceeded', 'busy'],
  ['provider_unavailable', 'unavailable'],
  ['effort_rejected', 'effort'],
  ['effort_unavailable', 'effort'],
  ['varnok_quota_exhausted', 'quota'],
  ['varnok_recovery_exhausted', 'interrupted'],
  ['varnok_recovery_stopped', 'interrupted'],
  ['varnok_transient', 'interrupted'],
  ['varnok_recovery_duplicate', 'uncertain'],
  ['request_too_large', 'size'],
  ['context_length_exceeded', 'context'],
  ['context_window_exceeded', 'context'],
  ['provider.context-overflow', 'context'],
  ['context_length_error', 'context'],
  ['provider.transport', 'connection'],
  ['provider.timeout', 'timeout'],
  ['provider.invalid-output', 'interrupted'],
  ['provider.rate-limit', 'busy'],
  ['provider.internal', 'internal'],
  ['provider.invalid-request', 'request'],
  ['ERR_INTERNET_DISCONNECTED', 'offline'],
  ['ETIMEDOUT', 'timeout'],
  ['ECONNREFUSED', 'connection'],
  ['ENOTFOUND', 'connection'],
  ['ECONNRESET', 'interrupted'],
  ['TimeoutError', 'timeout'],
  ...kinds.map(([kind]): [string, ErrorKind] => [`varnok_${kind}`, kind]),
]);

/** The kind whose sentence this is: what was shown once is recognised again. */
export const kindOfSentence: ReadonlyMap<string, ErrorKind> = new Map(kinds.map(([kind, text]) => [text, kind]));

/** For texts without a code, such as stored messages. The first match counts. */
export const errorPatterns: readonly (readonly [RegExp, ErrorKind])[] = [
  [/^Weekly (limit|usage) reached\b/, 'quota'],
  [/^You’ve reached your weekly limit\. Resets on /, 'quota'],
  [/^Weekly usage could not be verified/, 'unrecorded'],
  [/^(Could not (record|confirm) account usage|Account quota or exchange rate is unavailable)/, 'usage'],
  [/^Sign in to Varnok to continue/, 'signin'],
  [/^The model is temporarily busy/, 'busy'],
  [/^(This model is no longer available|Model not enabled on this gateway)/, 'retired'],
  [
    /^(This model|The model|The final provider|The model service) is (temporarily )?unavailable|^No compatible provider is available/,
    'unavailable',
  ],
  [/^(The selected (Quorvane )?effort|Invalid effort|Invalid reasoning settings)/, 'effort'],
  [/^(An attached (image|file) is unavailable|An attachment is no longer available)/, 'attachment'],
  [/^(Vision has not been verified|This model does not support images)/, 'vision'],
  [/^(Request too large|The images exceed|The request exceeds)/, 'size'],
  [/^(This chat is too long|Context length exceeded|Context window exceeded)/i, 'context'],
  [
    /^(The model response did not complete|The model request was interrupted|Invalid model (stream|response)|The response was interrupted)/,
    'interrupted',
  ],
  [
    /^(The model request failed|Invalid request|Unknown model or invalid messages|Responses is not available|The model service could not complete)/,
    'request',
  ],
  [
    /^(Account service unavailable|Image storage is unavailable|Quorvane could not admit|Model availability is unavailable|Effort availability is unavailable)/,
    'internal',
  ],
  [/^(Failed to fetch|fetch failed|Unable to connect)/i, 'connection'],
];

/**
 * The last resort of classifyChatError, after codes, sentences, patterns and names: a 429 whose
 * code says the context is full becomes 'context', not 'busy'. Keys are compared without
 * conversion, so the text "429" finds nothing. A status without an entry, such as 404, gives
 * 'unknown' but is still kept in the result.
 */
export const errorStatuses: ReadonlyMap<unknown, ErrorKind> = new Map<unknown, ErrorKind>([
  [413, 'size'],
  [408, 'timeout'],
  [504, 'timeout'],
  [400, 'request'],
  [422, 'request'],
  [429, 'busy'],
  [502, 'unavailable'],
  [503, 'unavailable'],
  [500, 'internal'],
]);

/** The sentence for the user, with the day of the reset where there is one. */
export function chatErrorText({ kind, reset }: ChatError): string {
  const sentence = chatErrorMessages[kind];
  // A reset time on another kind is ignored. With the day added, the text no longer equals the
  // sentence in kindOfSentence, so a stored one is recognised by the pattern in errorPatterns that
  // ends in "Resets on". Rewording either the sentence or this ending means changing that pattern
  // as well.
  if (kind !== 'quota' || !reset) return sentence;
  // `reset` is in UTC, but no time zone is passed below, so day and time are those of the user's
  // machine. 2026-01-05T09:00:00.000Z reads "Monday at 09:00 GMT" in London and falls on Sunday at
  // 23:00 in Honolulu, which is why the zone is named too.
  const at = new Date(reset);
  const day = at.toLocaleDateString('en-GB', { weekday: 'long' });
  const time = at.toLocaleTimeString('en-GB', { hour: '2-digit', minute: '2-digit', timeZoneName: 'short' });
  return `${sentence} Resets on ${day} at ${time}.`;
}
