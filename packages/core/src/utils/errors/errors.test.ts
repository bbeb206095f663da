/*
 * Pins how thrown values of many shapes become a message, a status, a label or an `Error`. Small
 * builders supply the awkward ones, such as deep or circular causes and an object that throws when
 * it is read, and tables pair the inputs with the results.
 */
import { describe, expect, test } from 'vitest';
import {
  describeSingleError,
  getErrorMessage,
  getErrorStatus,
  getErrorType,
  isAbortError,
  normalizeError,
} from './errors.ts';

const coded = (message: string, code: unknown, cause?: unknown) =>
  Object.assign(new Error(message, { cause }), { code });

/**
 * Puts `length` errors without a code above one that has a code. With 8 the search for codes still
 * meets the bottom, at depth 7; with 9 the bottom lies at depth 8, the limit, and only the
 * fallback reaches it.
 */
function chain(length: number): Error {
  return length === 0
    ? coded('bottom', 'DEEP')
    : new Error(`level ${length}`, { cause: chain(length - 1) });
}

/**
 * No code is found here, so the fallback goes round until depth 8. Even depths fall on `second`,
 * which is why that one is named.
 */
function circle(): Error {
  const first = new Error('first');
  first.cause = new Error('second', { cause: first });
  return first;
}

const cyclicRecord: Record<string, unknown> = { code: 7 };
// The circle makes `JSON.stringify` throw, so the text falls back to the record's code, 7.
cyclicRecord['self'] = cyclicRecord;

/**
 * The failing `message` alone would be survived, but `toJSON` and `toString` throw as well, which
 * leaves only the fixed sentence of the outermost catch.
 */
const hostile = {
  get message(): string {
    throw new Error('no');
  },
  toString(): string {
    throw new Error('no');
  },
  toJSON(): string {
    throw new Error('no');
  },
};

describe('getErrorMessage', () => {
  test.each<[string, unknown, string]>([
    [
      'a way out of a long name',
      Object.assign(coded('name too long', 'ENAMETOOLONG'), { path: 'x'.repeat(300) }),
      `The path is too long for this system, choose shorter names: ${'x'.repeat(120)}`,
    ],
    ['code before the cause', new Error('M', { cause: coded('N', 'C') }), 'M (cause: C: N)'],
    [
      'the innermost of causes without a code',
      new Error('M', { cause: new TypeError('fetch failed', { cause: new Error('bad port') }) }),
      'M (cause: bad port)',
    ],
    ['code already in it', new Error('M', { cause: coded('N C', 'C') }), 'M (cause: N C)'],
    [
      'deepest coded cause',
      new Error('M', { cause: coded('outer', 'A', coded('inner', 'B')) }),
      'M (cause: B: inner)',
    ],
    [
      'aggregate without doubles',
      new Error('M', {
        cause: new AggregateError([coded('x', 'A'), coded('x', 'A'), coded('y', 'B')]),
      }),
      'M (cause: A: x; B: y)',
    ],
    ['cause that says the same', new Error('M', { cause: new Error('M') }), 'M'],
    ['eight levels of causes', chain(8), 'level 8 (cause: DEEP: bottom)'],
    ['nine levels of causes', chain(9), 'level 9 (cause: DEEP: bottom)'],
    ['causes in a circle', circle(), 'first (cause: second)'],
    [
      'refused connection, which has no message of its own',
      new AggregateError([coded('connect ::1', 'ECONNREFUSED')], ''),
      'ECONNREFUSED: connect ::1',
    ],
    ['record with a message', { message: 'M', cause: coded('N', 'C') }, 'M (cause: C: N)'],
    ['record without one', { status: 500 }, '{"status":500}'],
    ['record with a circle', cyclicRecord, '7'],
    ['nothing', undefined, 'undefined'],
    ['record that resists', hostile, 'Failed to get error details'],
  ])('%s', (_, error, message) => {
    expect(getErrorMessage(error)).toBe(message);
  });

  test('bounds errors, not texts', () => {
    // 3996 and 20 code units exceed the limit of 4000. A cut at 3997 would split the first emoji,
    // so that goes whole.
    const long = 'x'.repeat(3996) + '😀'.repeat(10);
    expect(getErrorMessage(new Error(long))).toBe(`${'x'.repeat(3996)}...`);
    expect(getErrorMessage(long)).toBe(long);
  });
});

// The first place that holds something decides: the text `'429'` is no valid status, and yet the
// 500 beside it is not consulted.
test.each([
  [{ status: 429 }, 429],
  [{ statusCode: 500 }, 500],
  [{ response: { status: 404 } }, 404],
  [{ error: { code: 403 } }, 403],
  [{ status: 600 }, undefined],
  [{ status: '429', statusCode: 500 }, undefined],
  [new Error('event:error HTTP_STATUS/503'), 503],
  [new Error('HTTP_STATUS/5034'), undefined],
  ['HTTP_STATUS/503', undefined],
])('status of %j', (error, status) => {
  expect(getErrorStatus(error)).toBe(status);
});

test.each([
  [new Error('x'), 'Error'],
  [new Error('x', { cause: { code: 'ECONNRESET' } }), 'Error:ECONNRESET'],
  [new TypeError('x'), 'TypeError'],
  [{ type: 'overloaded_error' }, 'overloaded_error'],
  [Object.assign(new Error('x'), { name: 'Renamed' }), 'Renamed'],
  ['x', 'unknown'],
])('type of %s', (error, type) => {
  expect(getErrorType(error)).toBe(type);
});

test('recognises cancellations', async () => {
  // Its `name` is still `Error`; only the name of its class gives it away.
  class APIUserAbortError extends Error {}
  const signal = AbortSignal.abort();
  // The signal is aborted beforehand, so the request fails without needing a server.
  const fromFetch = await fetch('http://127.0.0.1:1', { signal }).catch(error => error);
  expect([fromFetch, coded('x', 'ABORT_ERR'), new APIUserAbortError()].map(isAbortError)).toEqual([
    true,
    true,
    true,
  ]);
  // The word in a message or as a bare text does not make a cancellation.
  expect([new Error('AbortError'), 'AbortError', null].some(isAbortError)).toBe(false);
});

test('a code without a message describes an error', () => {
  expect(describeSingleError(coded('', 'EPIPE'))).toBe('EPIPE');
  expect(describeSingleError(new Error(''))).toBeUndefined();
});

test('normalises any thrown value', () => {
  expect(normalizeError({ message: 'M' })).toMatchObject({ message: 'M', cause: { message: 'M' } });
});
