import { expect, test } from 'vitest';
import { findSecret } from './secretPatterns.ts';

test.each([
  ['-----BEGIN OPENSSH PRIVATE KEY-----', 1],
  [`one\ntwo ghp_${'a'.repeat(36)}`, 2],
  ['postgres://app:s3cretpw@db/main', 1],
  ['The password is hunter2hunter2.', 1],
  ['"apiKey": "f00dbabe1234"', 1],
  ['Authorization: Bearer abcdefghijklmnop1234', 1],
  ['The token lies in $CI_TOKEN_2024, ask Ann for the password.', undefined],
  ['password = ${DB_PASSWORD_1}', undefined],
  ['See https://example.com:8080/a@b and git@host:x/y.git', undefined],
  ['The secret is to use fewer requests.', undefined],
])('%j has a secret in line %s', (text, line) => {
  expect(findSecret(text)?.line).toBe(line);
});
