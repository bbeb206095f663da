import { FatalConfigError } from '../../utils/errors/fatalErrors.ts';

/** How many characters of a prompt or an answer a span may carry, when it may carry them at all. */
export const DEFAULT_SENSITIVE_SPAN_ATTRIBUTE_MAX_LENGTH = 65_536;
export const SENSITIVE_SPAN_ATTRIBUTE_MAX_LENGTH_LIMIT = 1_048_576;

export function isValidSensitiveSpanAttributeMaxLength(value: unknown): value is number {
  return (
    typeof value === 'number' &&
    Number.isInteger(value) &&
    value > 0 &&
    value <= SENSITIVE_SPAN_ATTRIBUTE_MAX_LENGTH_LIMIT
  );
}

export function parseSensitiveSpanAttributeMaxLengthEnvValue(
  name: string,
  text: string | undefined,
): number | undefined {
  if (text === undefined) return undefined;
  const length = /^\s*\d+\s*$/.test(text) ? Number(text) : undefined;
  if (isValidSensitiveSpanAttributeMaxLength(length)) return length;
  throw new FatalConfigError(
    `Invalid ${name}: must be a positive integer no greater than ${SENSITIVE_SPAN_ATTRIBUTE_MAX_LENGTH_LIMIT}, got '${text}'`,
  );
}
