/*
 * Runs one table of values through the validity check, the reader of supplied ids and the
 * normalizer for lookups. The id of a sub-session is valid, yet the reader refuses it and the
 * normalizer leaves its case alone.
 */
import { expect, test } from 'vitest';
import {
  isValidSessionId,
  normalizeSessionIdForLookup,
  parseCallerSuppliedSessionId,
} from './sessionId.ts';

/**
 * In upper case, so that the lowering in the results can be seen.
 */
const plain = '3F2B8C1E-9D4A-4B6F-8E21-5A7C9D0B1E23';

test.each<[unknown, boolean, 'absent' | 'invalid' | 'valid']>([
  [plain, true, 'valid'],
  [plain.replace('-4B6F', '-7B6F'), false, 'invalid'],
  [plain.replace('-8E21', '-CE21'), false, 'invalid'],
  [plain.replaceAll('-', ''), false, 'invalid'],
  [`${plain}-agent-reviewer.2`, true, 'invalid'],
  [`${plain}-agent-`, false, 'invalid'],
  [`${plain}-agent-../x`, false, 'invalid'],
  [`${plain}\n`, false, 'invalid'],
  ['', false, 'invalid'],
  [7, false, 'invalid'],
  [null, false, 'absent'],
])('%s', (value, isValid, kind) => {
  expect(isValidSessionId(String(value))).toBe(isValid);
  const parsed = parseCallerSuppliedSessionId(value);
  expect(parsed).toEqual(kind === 'valid' ? { kind, sessionId: plain.toLowerCase() } : { kind });
  const lookedUp = normalizeSessionIdForLookup(String(value));
  expect(lookedUp).toBe(kind === 'valid' ? plain.toLowerCase() : String(value));
});
