import { getCpuTime } from '@tarn-code/testkit/conditions/cpuTime';
import { expect, test } from 'vitest';
import { findSecret, maskSecrets } from './secretPatterns.ts';

test.each([
  ['-----BEGIN OPENSSH PRIVATE KEY-----', 1],
  [`one\ntwo ghp_${'a'.repeat(36)}`, 2],
  ['postgres://app:s3cretpw@db/main', 1],
  ['redis://:s3cretpw@cache:6379', 1],
  ['https://chat.example/services/T01AB/B02CD/x7Kq9LmN2pQr4StUv6Wx', 1],
  ['https://chat.example/api/webhooks/123456789/abcDEF_ghi-JKLmno', 1],
  ['See https://example.com/docs/hooks/reference', undefined],
  ['https://7f3ac09be2d14c55a1b2c3d4e5f60718@errors.example/42', 1],
  ['ssh://anna-maria.huber2@build-machine.example', undefined],
  ['https://files.example/a.zip?se=2026&sig=Zq7Rt9Xw3Lm5Vb8N%2BaB1cD2eF3%3D', 1],
  ['https://files.example/verify?sig=none&id=20260101', undefined],
  ['The password is hunter2hunter2.', 1],
  ['"apiKey": "f00dbabe1234"', 1],
  ['Authorization: Bearer abcdefghijklmnop1234', 1],
  ['STRIPE_KEY=Zq7Rt9Xw3Lm5Vb8N', 1],
  ['Authorization: Basic Zq7Rt9Xw3Lm5Vb8N', 1],
  ['login ann password Zq7Rt9Xw3Lm5Vb8N', 1],
  ['GIT_PAT=Zq7Rt9Xw3Lm5Vb8N', 1],
  [`Our bot is 123456789:AA${'hG7_k-'.repeat(5)}abc`, 1],
  ['At 1234567890:AA the log ends.', undefined],
  ['{"file_path":"/tmp/run-u9BG5n/project/note.txt"}', undefined],
  ['const key = "user-profile-2024";', undefined],
  ['The token lies in $CI_TOKEN_2024, ask Ann for the password.', undefined],
  ['password = ${DB_PASSWORD_1}', undefined],
  ['See https://example.com:8080/a@b and git@host:x/y.git', undefined],
  ['The secret is to use fewer requests.', undefined],
])('%j has a secret in line %s', (text, line) => {
  expect(findSecret(text)?.line).toBe(line);
});

test('all secrets of a text are masked, and nothing else', () => {
  const key = `-----BEGIN RSA PRIVATE KEY-----\nProc-Type: 4\n\nabc\n-----END RSA PRIVATE KEY-----`;
  const text = `DB=postgres://app:s3cretpw@db/main\n${key}\nAPI_KEY="f00dbabe1234" ghp_${'a'.repeat(36)} end`;
  expect(maskSecrets(text, '[x]')).toBe(
    'DB=postgres://app:[x]@db/main\n[x]\nAPI_KEY="[x]" [x] end',
  );
});

test.each(['token:', 'eyJ-', 'sk-', '://a:', 'key a1', 'key-', '://a1b', '?sig='])(
  'a text full of %j costs no time',
  piece => {
    const start = getCpuTime();
    maskSecrets(piece.repeat(40_000), '[x]');
    // Without a limit it takes many seconds.
    expect(getCpuTime() - start).toBeLessThan(2_000);
  },
);
