/**
 * Sorts a failed request into one kind by its status or by words in its message. The first rule
 * that matches wins, so a 400 that mentions max_tokens is invalid_request, not max_output_tokens.
 */
export type ApiErrorKind =
  | 'rate_limit'
  | 'authentication_failed'
  | 'billing_error'
  | 'invalid_request'
  | 'server_error'
  | 'max_output_tokens'
  | 'unknown';

/** What hooks are told of a failed request. */
export function classifyApiError(error: { status?: number; message?: string }): ApiErrorKind {
  // With 0 for a missing status no status rule matches, and the message alone decides.
  const { status = 0 } = error;
  const message = error.message?.toLowerCase() ?? '';
  const says = (...words: string[]) => words.some(word => message.includes(word));
  if (status === 429 || says('rate limit')) return 'rate_limit';
  if (status === 401 || says('unauthorized')) return 'authentication_failed';
  if (status === 402 || status === 403 || says('billing', 'quota')) return 'billing_error';
  if (status === 400 || says('invalid')) return 'invalid_request';
  if (status >= 500) return 'server_error';
  return says('max_tokens', 'token limit') ? 'max_output_tokens' : 'unknown';
}
