/** What a host that guards tool calls may answer. Its reasons reach the model and the user. */
import { isRecord } from '../utils/json/isRecord.ts';

export const EXTERNAL_TOOL_GUARD_MAX_DENIAL_REASON_CHARS = 500;

export type ToolGuardDecision = { allowed: true } | { allowed: false; reason?: string };

export function isValidExternalToolGuardDenialReason(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value.trim() !== '' &&
    value.length <= EXTERNAL_TOOL_GUARD_MAX_DENIAL_REASON_CHARS &&
    !UNSAFE_CHARACTERS.test(value)
  );
}

// Control characters, line separators, and what turns the direction of writing.
const UNSAFE_CHARACTERS = /[\0-\x1f\x7f-\x9f\u061c\u200e\u200f\u2028-\u202e\u2066-\u2069]/;

/** Only the exact forms count. Anything more could be an answer to another question. */
export function normalizeExternalToolGuardResult(result: unknown): ToolGuardDecision {
  if (isRecord(result)) {
    const { allowed, reason, ...others } = result;
    const hasReason = Object.hasOwn(result, 'reason');
    if (Object.keys(others).length === 0) {
      if (allowed === true && !hasReason) return { allowed };
      if (allowed === false && !hasReason) return { allowed };
      if (allowed === false && isValidExternalToolGuardDenialReason(reason)) {
        return { allowed, reason };
      }
    }
  }
  throw new Error('External tool guard handler returned an invalid result.');
}
