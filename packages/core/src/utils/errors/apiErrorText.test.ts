/*
 * Pins the exact line that a user reads for a failed request, from nested JSON bodies, web pages,
 * lost connections and texts with secrets. A second test feeds results back in, since formatting
 * must leave its own output unchanged.
 */
import { expect, test } from 'vitest';
import { parseAndFormatApiError, QUOTA_EXHAUSTED_PREFIX } from './apiErrorText.ts';

const withStatus = (message: string, status: number) =>
  Object.assign(new Error(message), { status });
/**
 * The outer message is itself JSON text, so the sentence is reached only by unwrapping twice.
 */
const wrapped = JSON.stringify({
  error: { message: JSON.stringify({ error: { code: 400, message: 'Bad schema' } }), code: 400 },
});

test.each<[string, unknown, string]>([
  [
    'body after the status',
    withStatus('401 {"type":"error","error":{"message":"invalid x-api-key"}}', 401),
    '[API Error: invalid x-api-key (HTTP 401). Check your API key or sign in again.]',
  ],
  [
    'body inside a body',
    new Error(`got status 400. ${wrapped}`),
    '[API Error: Bad schema (HTTP 400)]',
  ],
  ['plain sentence', withStatus('500 It broke.', 500), '[API Error: It broke (HTTP 500)]'],
  [
    'web page of a proxy',
    withStatus('502 <html>\r\n<head><title>502 Bad Gateway</title></head>', 502),
    '[API Error: Bad Gateway (HTTP 502)]',
  ],
  [
    'login page in place of an answer',
    withStatus('Not an event stream. Body prefix: <html><title>Log in</title>', 200),
    '[API Error: A web page came as the answer: Log in (HTTP 200)]',
  ],
  [
    'cause of a lost connection',
    new Error('Connection error.', {
      cause: Object.assign(new Error('reset'), { code: 'ECONNRESET' }),
    }),
    '[API Error: Connection error. (cause: ECONNRESET: reset)]',
  ],
  [
    'key and control characters',
    new Error('\x1b[31mkey sk-abcdefghijklmnopqrstuvwxyz\r\nrefused'),
    '[API Error: key [redacted] refused]',
  ],
])('%s', (_, error, text) => {
  expect(parseAndFormatApiError(error)).toBe(text);
});

test('a text is wrapped once', () => {
  for (const authType of ['vururi', 'vertex-ai', undefined]) {
    const text = parseAndFormatApiError(withStatus('slow down', 429), authType);
    expect(text).toContain('slow down (HTTP 429)] Wait a moment');
    // The added line break goes, and the text is still recognised although it ends with a hint
    // instead of a bracket.
    expect(parseAndFormatApiError(new Error(`${text}\n`))).toBe(text);
  }
  // 7200 seconds become `2h` in place of `a moment`. The result is still recognised because the
  // hint is searched for without its opening words about the wait.
  const later = Object.assign(withStatus('no', 429), { headers: { 'retry-after': '7200' } });
  const text = parseAndFormatApiError(later);
  expect(text).toMatch(/^\[API Error: no \(HTTP 429\)\] Wait 2h and try again/);
  expect(parseAndFormatApiError(new Error(text))).toBe(text);
  const quota = `${QUOTA_EXHAUSTED_PREFIX}none left\n\nRetry later.`;
  // The quota prefix alone marks a text as finished, so not even the status 429 is added.
  expect(parseAndFormatApiError(withStatus(quota, 429))).toBe(quota);
});
