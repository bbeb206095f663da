/*
 * Checks how failures of many shapes are read: exceptions with added fields, plain records, and
 * messages that carry JSON or event streams. The first tests cover the steps of finding payloads,
 * throttling, numeric codes and transport codes. The later ones build on these: provider details
 * are collected from nested records, and a spent quota is told from a short rate limit and put
 * into words. The inputs are built in place, so the tests share no state and can run in any order.
 */
import { expect, test } from 'vitest';
import {
  getErrorCode,
  getJsonPayloads,
  getProviderFields,
  getRateLimitErrorDetails,
  getTransportCode,
  isRetryableStreamTransportError,
  isStatuslessThrottle,
} from './errorClassification.ts';
import { formatQuotaExhaustedMessage, isQuotaExhausted } from './quotaMessage.ts';

/**
 * The result is still a real Error. That matters because causes are followed only on Errors, and
 * the message of an exception counts as the provider's only if a provider code or request id comes
 * with it.
 */
const withFields = (message: string, fields: object) => Object.assign(new Error(message), fields);

test('the JSON of an event stream is found line by line, else what stands in braces', () => {
  // Two data lines don't parse and are dropped. Since one does, the search for braces isn't tried,
  // and the last line, which lacks the prefix, is ignored.
  const stream = 'event:error\r\ndata: [DONE]\r\ndata: {oops\r\ndata: {"a":1}\r\nsee {"b":2}';
  expect(getJsonPayloads(new Error(stream))).toEqual([{ a: 1 }]);
  expect(getJsonPayloads('400 {"b":{"c":2}} end')).toEqual([{ b: { c: 2 } }]);
  // The last closing brace stands before the first opening one, so the slice from 10 to 4 holds
  // nothing to parse.
  expect(getJsonPayloads('no } json {')).toEqual([]);
});

// An invalid request counts as throttling only if its message both begins with "too many requests"
// and asks to wait or try again; the last two cases each lack one half.
test.each<[string, unknown, boolean]>([
  ['an overloaded service', { type: 'overloaded_error', message: 'x' }, true],
  [
    'an error inside an answer',
    new Error('data: {"type":"error","error":{"type":"rate_limit_error","message":"x"}}'),
    true,
  ],
  [
    'a polite refusal',
    { type: 'invalid_request_error', message: 'TOO MANY REQUESTS, please wait.' },
    true,
  ],
  [
    'a wrapped refusal',
    { type: 'invalid_request_error', message: '{"message":"Too many requests. Try again."}' },
    true,
  ],
  ['a limit for good', { type: 'invalid_request_error', message: 'too many requests' }, false],
  ['another error', { type: 'invalid_request_error', message: 'try again, please wait' }, false],
])('throttling without a status: %s', (_, error, expected) => {
  expect(isStatuslessThrottle(error)).toBe(expected);
});

// A numeric code in the body beats the 400 around it, even when written as a string. "busy" is no
// number, so there the status is used.
test.each<[unknown, number | undefined]>([
  [new Error('400 {"error":{"code":"429","message":"x"}}'), 429],
  [withFields('400 {"error":{"code":"busy","message":"x"}}', { status: 400 }), 400],
  [{ error: { code: 503, message: 'x' } }, 503],
  [new Error('HTTP_STATUS/502 bad'), 502],
  [new Error('x'), undefined],
])('error code of %s', (error, code) => {
  expect(getErrorCode(error)).toBe(code);
});

test('the code of a broken connection is found on the causes, and tells whether to go on', () => {
  const socket = withFields('other side closed', { code: 'UND_ERR_SOCKET' });
  // The code sits two causes deep, within the limit of five.
  const broken = new TypeError('terminated', { cause: new Error('x', { cause: socket }) });
  expect(getTransportCode(broken)).toBe('UND_ERR_SOCKET');
  // The middle link is a plain record, not an Error, so the walk stops before it reaches the
  // socket error.
  expect(getTransportCode(new Error('x', { cause: { cause: socket } }))).toBeUndefined();
  expect(isRetryableStreamTransportError({ kind: 'transport' })).toBe(false);
  const of = (kind: 'transport' | 'provider', transportCode: string) =>
    isRetryableStreamTransportError({ kind, transportCode });
  expect(of('transport', 'ECONNRESET')).toBe(true);
  expect(of('provider', 'ECONNRESET')).toBe(false);
  // This code is recognised as a transport failure but isn't in the set worth a new connection.
  expect(of('transport', 'ECONNREFUSED')).toBe(false);
});

test('what the provider said is told from what the platform says', () => {
  // 429 lies between 100 and 599 and so only repeats the HTTP status; it isn't reported as a
  // provider code.
  expect(getProviderFields({ code: 429, message: 'slow' })).toEqual({ providerMessage: 'slow' });
  expect(getProviderFields(withFields('bad', { code: 'ERR_INVALID_URL' }))).toEqual({});
  const refused = withFields('429 Slow down', {
    status: 429,
    requestID: 'r1',
    error: { type: 'tokens', code: 'rate_limit_exceeded', message: 'Slow down' },
  });
  // The inner record wins, so the message comes without the leading 429. The type "tokens" would
  // serve as the code only if the record had none.
  expect(getRateLimitErrorDetails(refused)).toEqual({
    statusCode: 429,
    providerCode: 'rate_limit_exceeded',
    providerMessage: 'Slow down',
    requestId: 'r1',
    transport: 'http',
  });
});

test.each([
  ['You have reached your daily request limit.', true],
  ['Rate limit reached on requests per day (RPD): Limit 200.', true],
  ['Your account balance is too low.', true],
  ['Rate limit reached on tokens per min (TPM). Try again in 2s.', false],
  ['Quota exceeded for requests per minute.', false],
])('429 "%s" means a spent quota: %s', (message, expected) => {
  expect(isQuotaExhausted(withFields(`429 ${message}`, { status: 429 }))).toBe(expected);
  // With status 500 the error is no throttle, so the same words aren't even examined.
  expect(isQuotaExhausted(withFields(message, { status: 500 }))).toBe(false);
});

test('a spent quota is told in the words of the provider, once', () => {
  const text = formatQuotaExhaustedMessage('429 Top up first.');
  expect(text).toBe(
    'Quota exhausted: Top up first.\n\nPlease retry after the reset time, or switch to another API key / auth method.',
  );
  // A text that already starts with the prefix is returned as it is, so the advice isn't added
  // twice.
  expect(formatQuotaExhaustedMessage(new Error(text))).toBe(text);
  expect(formatQuotaExhaustedMessage({})).toMatch(/^Quota exhausted: quota has been exhausted\n/);
  expect(formatQuotaExhaustedMessage('{"error":{"code":1,"message":"Gone."}}')).toMatch(/: Gone\./);
});
