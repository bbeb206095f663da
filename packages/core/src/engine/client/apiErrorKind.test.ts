/*
 * Covers matches by status, by message in any letter case and by neither, and a 403 that outranks
 * the word 'invalid' in its message.
 */
import { expect, test } from 'vitest';
import { classifyApiError } from './apiErrorKind.ts';

test.each([
  [{ status: 403, message: 'invalid' }, 'billing_error'],
  [{ message: 'Rate Limit reached' }, 'rate_limit'],
  [{ status: 503 }, 'server_error'],
  [{ status: 400, message: 'max_tokens' }, 'invalid_request'],
  [{ message: 'over the token limit' }, 'max_output_tokens'],
  [{}, 'unknown'],
])('%j is %s', (error, kind) => {
  expect(classifyApiError(error)).toBe(kind);
});
