/*
 * Checks how classifyChatError turns failures of many shapes into a kind, with status and reset
 * time where they hold, and how chatErrorText and errorDetails word the result. Several cases
 * carry two clues that disagree, and so fix which of code, message and status is consulted first.
 */
import { describe, expect, test } from 'vitest';
import { classifyChatError } from './classify';
import { chatErrorMessages, chatErrorText } from './error-kinds';
import { errorDetails } from './error-menu';

const body = (value: unknown) => ({ response: { body: JSON.stringify(value) } });

describe('a failure is recognised', () => {
  // In the row whose body says 'no', that text ends the search for an inner error, so the
  // varnok_quota beside it is not read and the message decides.
  test.each([
    ['the words of a lost connection', 'FETCH FAILED', 'connection'],
    ['a full conversation, whatever the case', 'context length exceeded: 9', 'context'],
    ['no other words in another case', 'the model is temporarily busy', 'unknown'],
    ['the reason a retry gave up for', { code: 'varnok_transient', reason: 'provider.timeout' }, 'timeout'],
    ['a retry that gave up without a known reason', { code: 'varnok_transient', reason: 'x' }, 'interrupted'],
    ['a code inside an answer', body({ error: { code: 'context_length_exceeded' } }), 'context'],
    ['an answer that wraps another', body({ response: { error: { code: 'rate_limit_exceeded' } } }), 'busy'],
    ['a kind of our own', { error: { code: 'varnok_vision' } }, 'vision'],
    [
      'a message beside an error that is a mere text',
      { message: 'Request too large', response: { body: { error: 'no' }, error: { code: 'varnok_quota' } } },
      'size',
    ],
    ['a code before a message', { code: 'ETIMEDOUT', message: 'Failed to fetch' }, 'timeout'],
    ['a name when nothing else is known', { name: 'TimeoutError', message: 'x' }, 'timeout'],
    ['nothing at all', undefined, 'unknown'],
    ['a broken body', { response: { status: 502, body: '<html>' } }, 'unavailable'],
  ])('by %s', (_, error, kind) => {
    expect(classifyChatError(error).kind).toBe(kind);
  });

  // The sentence is looked up whole, so the blanks around it must be trimmed first. The one for
  // quota states no time, hence no reset is expected for it either.
  test.each(Object.entries(chatErrorMessages))('as %s by the sentence shown for it', (kind, sentence) => {
    expect(classifyChatError(` ${sentence}\n`)).toEqual({ kind });
  });
});

test('an answer too long to be an error record is not parsed', () => {
  // The padding alone is as long as the longest body that is parsed, so the record around it
  // exceeds the limit. Its code goes unread and status 429 decides.
  const error = { code: 'context_length_exceeded', padding: ' '.repeat(65_536) };
  expect(classifyChatError({ status: 429, ...body({ error }) })).toEqual({ kind: 'busy', status: 429 });
});

// A status passed as argument wins over the one in the error. 302 is out of range and 503.5 is no
// whole number, so neither is kept.
test.each([
  [{ status: 429 }, undefined, { kind: 'busy', status: 429 }],
  [{ status: 429 }, 504, { kind: 'timeout', status: 504 }],
  [{ status: 302 }, undefined, { kind: 'unknown' }],
  [{ status: 503.5 }, undefined, { kind: 'unknown' }],
])('the status of %j, asked with %s', (error, status, expected) => {
  expect(classifyChatError(error, status)).toEqual(expected);
});

describe('the weekly limit', () => {
  test.each([
    ['Weekly limit reached. Resets at 2026-01-05T10:00:00+01:00.', '2026-01-05T09:00:00.000Z'],
    ['Weekly usage reached. Resets at 2026-99-05T10:00:00Z.', undefined],
  ])('"%s" resets at %s', (text, reset) => {
    expect(classifyChatError(text)).toEqual(reset ? { kind: 'quota', reset } : { kind: 'quota' });
  });

  test('names day and time of the user', () => {
    const reset = '2026-01-05T09:00:00.000Z';
    const text = chatErrorText({ kind: 'quota', reset });
    // The time is told in the zone of the machine that runs the test: 09:00 UTC on this Monday is
    // still Sunday in Honolulu.
    expect(text).toMatch(/^You’ve reached your weekly limit\. Resets on (Sun|Mon|Tues)day at \d\d:\d\d \S+\.$/);
    expect(chatErrorText({ kind: 'timeout', reset })).toBe(chatErrorMessages.timeout);
  });
});

test('the details tell support what happened', () => {
  expect(errorDetails({ kind: 'timeout', status: 504 })).toBe('Varnok\nCause: timeout\nHTTP: 504');
});
