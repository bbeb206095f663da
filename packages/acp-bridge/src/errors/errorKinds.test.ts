/*
 * Checks which kind a failure gets by its class, its name or its code, and that some get none.
 */
import { expect, test } from 'vitest';
import { mapDomainErrorToErrorKind } from './errorKinds.ts';

/**
 * Without a code the member is still there, but undefined, so it must count as no code.
 */
const fail = (name: string, code?: string) => Object.assign(new Error('x'), { name, code });

test.each([
  [fail('SkillError', 'PARSE_ERROR'), 'parse_error'],
  [fail('SkillError', 'FILE_ERROR'), 'missing_file'],
  // A skill error says all by its own codes.
  [fail('SkillError', 'ENOENT'), undefined],
  [new SyntaxError('{'), 'parse_error'],
  [fail('MissingApiKeyError'), 'auth_env_error'],
  [fail('Error', 'ENOENT'), 'missing_file'],
  [fail('Error', 'EIO'), undefined],
  [{ code: 'ENOENT' }, undefined],
])('%o is a %s', (error, kind) => {
  expect(mapDomainErrorToErrorKind(error)).toBe(kind);
});
