import { QUOTA_EXHAUSTED_PREFIX } from '../../utils/errors/apiErrorText.ts';
import {
  getRateLimitErrorDetails,
  getRawErrorMessage,
  isThrottle,
  parseApiErrorRecord,
  toApiErrorRecord,
} from './errorClassification.ts';

/** A quota or credit is used up: no wait that anybody would sit through helps. */
export class QuotaExhaustedError extends Error {
  override name = 'QuotaExhaustedError';
  readonly status = 429;

  /** The message says all that the refusal did, so it doesn't become a cause that is shown again. */
  constructor(refusal: unknown) {
    super(formatQuotaExhaustedMessage(refusal));
  }
}

/** Tells a used-up quota from too many requests in a short time; both come with status 429. */
export function isQuotaExhausted(error: unknown): boolean {
  if (!isThrottle(error)) return false;
  const { providerCode = '', providerMessage = '' } = getRateLimitErrorDetails(error);
  const text = `${getQuotaMessage(error) ?? ''} ${providerMessage}`;
  return EXHAUSTED_CODES.has(providerCode.toLowerCase()) || EXHAUSTED_TEXT.test(text);
}

const EXHAUSTED_CODES = new Set([
  'billing_hard_limit_reached',
  'billing_not_active',
  'insufficient_balance',
  'insufficient_credits',
  'insufficient_quota',
  'quota_exhausted',
]);

const EXHAUSTED_TEXT =
  /\binsufficient (?:account )?(?:balance|credits?|funds|quota)\b|\b(?:balance|credits?) (?:is|are|has been|have been) (?:too low|exhausted|used up)\b|\bquota (?:is |has been )?(?:exhausted|used up)\b|\bout of credits?\b|\b(?:daily|weekly|monthly) (?:usage |free |token |request )*(?:limit|quota)\b|\b(?:requests|tokens|models)[ -]per[ -](?:day|week|month)\b/i;

/** Formatting a text that was formatted here before changes nothing. */
export function formatQuotaExhaustedMessage(error: unknown): string {
  const raw = getQuotaMessage(error) ?? '';
  if (raw.startsWith(QUOTA_EXHAUSTED_PREFIX)) return raw;
  const text = raw.replace(/^\d{3}\s+/, '').trim() || 'quota has been exhausted';
  return `${QUOTA_EXHAUSTED_PREFIX}${text}\n\nPlease retry after the reset time, or switch to another API key / auth method.`;
}

/** The provider's own sentence. */
export function getQuotaMessage(error: unknown): string | undefined {
  const message = getRawErrorMessage(error) ?? toApiErrorRecord(error)?.message;
  return parseApiErrorRecord(message)?.message ?? message;
}
