/*
 * Checks how errors of any shape are sorted into kinds, how token figures are read out of provider
 * texts, and what the refusal of an oversized prompt says. The errors are built by hand, so no
 * model is called. Two tables feed the classifier and the figure parser with one case per row; the
 * other tests cover texts that lie deep inside an error and the choice of figure and advice in the
 * refusal.
 */
import { expect, test } from 'vitest';
import { CompressionStatus } from '../compression/compressionStatus.ts';
import {
  classifyStreamError,
  collectStrings,
  getContextLengthExceededInfo,
  getHardRescueFailureMessage,
  getRequestPayloadTooLargeInfo,
  parseTokenCounts,
} from './streamFailures.ts';

const withFields = (message: string, fields: object) => Object.assign(new Error(message), fields);
const reset = withFields('x', { code: 'ECONNRESET' });

// The rows pin which sign wins when several are present. Status 502 outweighs the ECONNRESET in
// its cause, a 413 is found two causes down, and "context window: timed out" fits both pattern
// lists in a single text, so it doesn't count as a long prompt.
test.each<[string, unknown, object]>([
  ['a cancelled request', new DOMException('x', 'AbortError'), { kind: 'aborted' }],
  [
    'a broken connection',
    new TypeError('terminated', { cause: reset }),
    { kind: 'transport', transportCode: 'ECONNRESET' },
  ],
  ['an answer with a status', withFields('x', { status: 502, cause: reset }), { kind: 'provider' }],
  [
    'a large body',
    new Error('x', { cause: new Error('y', { cause: { status: 413 } }) }),
    { kind: 'payload_too_large' },
  ],
  [
    'a long prompt',
    { error: { code: 'context_length_exceeded', message: 'x' } },
    { kind: 'context_length' },
  ],
  ['a slow service', new Error('context window: timed out'), { kind: 'provider' }],
  ['nothing', undefined, { kind: 'provider' }],
])('%s', (_, error, expected) => {
  expect(classifyStreamError(error)).toEqual(expected);
});

test.each([
  ['prompt is too long: 210,000 tokens > 200,000 maximum', 210_000, 200_000],
  ['maximum context length is 32,768 tokens. However, you requested 40,000 tokens', 40_000, 32_768],
  ['maximum context length is 8192 tokens.', undefined, 8_192],
  [
    'The input token count (1200) exceeds the maximum number of tokens allowed (1000).',
    1_200,
    1_000,
  ],
  ['too long', undefined, undefined],
])('%s', (text, actualTokens, limitTokens) => {
  // `toEqual` treats a missing key like one that is undefined, so the empty result for "too long"
  // passes.
  expect(parseTokenCounts(text)).toEqual({ actualTokens, limitTokens });
});

test('a time-out beside a text about the context length is no excuse', () => {
  // Here the time-out is a text of its own, so it doesn't cancel the match in the outer message.
  const error = new Error('maximum context length is 10 tokens', { cause: new Error('timeout') });
  expect(getContextLengthExceededInfo(error)).toMatchObject({ isExceeded: true, limitTokens: 10 });
});

test('texts are found in any error, whatever its members do', () => {
  const error: Record<string, unknown> = { a: 'one {"b":["two",3]}', again: undefined };
  // The object now holds itself, which would recurse without end if visited objects weren't
  // remembered.
  error['again'] = error;
  Object.defineProperty(error, 'bad', {
    enumerable: true,
    get() {
      throw new Error('no');
    },
  });
  // The whole text comes first, then what its embedded JSON holds, with the number 3 turned into a
  // string.
  expect(collectStrings(error, new Set())).toEqual(['one {"b":["two",3]}', 'two', '3']);
  expect(getRequestPayloadTooLargeInfo('Payload too large')).toEqual({
    isTooLarge: false,
    message: 'Payload too large',
  });
});

test('the refusal names the figure that counts', () => {
  // The effective prompt has 900 tokens, the compressed one 600, and the estimate is 550. After a
  // compression max(600, 550) = 600 is named, otherwise max(900, 550) = 900.
  const describe = (compressionStatus: number) =>
    getHardRescueFailureMessage(900, 500, { compressionStatus, newTokenCount: 600 }, 550);
  expect(describe(CompressionStatus.COMPRESSED)).toContain(
    'tokens: 600; hard limit: 500; compression status: COMPRESSED.',
  );
  expect(describe(CompressionStatus.NOOP)).toContain('tokens: 900; hard limit: 500;');
  expect(describe(99)).toContain('compression status: 99.');

  // Half of the limit is 40,000: a file of 85,000 tokens gets the blame, one of 10,000 doesn't.
  const describeWith = (tokens: number) => {
    const outcome = { compressionStatus: CompressionStatus.NOOP, newTokenCount: 900 };
    return getHardRescueFailureMessage(90_000, 80_000, outcome, 0, { path: 'TARN.md', tokens });
  };
  expect(describeWith(85_000)).toContain('the text of TARN.md');
  expect(describeWith(10_000)).toContain('Start a new session');
});
