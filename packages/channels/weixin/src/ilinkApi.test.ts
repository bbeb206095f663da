/*
 * Checks the parts of the Weixin channel that need no server: which errors are worth another
 * attempt, which address may receive the token, how a media key is read, and how context tokens
 * are kept. The last test works in a temporary folder, which is removed when it ends.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { ContextTokens } from './contextTokens.ts';
import { parseAesKey } from './media.ts';
import { chooseServer, readBaseUrl } from './qrLogin.ts';
import { isRetryableError, retryWithBackoff, WeixinApiError } from './retry.ts';

// The status alone does not decide: a plain 503 is tried again, but not with a ret of 7. With
// status 200 the errcode makes the difference, as 45011 and -14 show.
test.each([
  [429, undefined, undefined, true],
  [404, undefined, undefined, false],
  [503, undefined, undefined, true],
  [503, 7, undefined, false],
  [200, 0, 45011, true],
  [200, undefined, -14, false],
  [200, undefined, undefined, false],
])('status %s, ret %s, errcode %s: again %s', (status, ret, errcode, isRetried) => {
  expect(isRetryableError(new WeixinApiError('', status, ret, errcode))).toBe(isRetried);
});

test('it gives up after so many attempts, and at once when that is of no use', async () => {
  const attempts: number[] = [];
  // All runs write to the same list, so the attempts of the second follow those of the first.
  const failWith = (error: Error) => (attempt: number) => {
    attempts.push(attempt);
    return Promise.reject(error);
  };
  const busy = failWith(new WeixinApiError('busy', 503));
  // Three is the number of retries, so the function runs four times. The plain Error below is
  // final after one run, which adds the last 1 to the list.
  await expect(retryWithBackoff(busy, 3, 1)).rejects.toThrow('busy');
  await expect(retryWithBackoff(failWith(new Error('no')), 3, 1)).rejects.toThrow('no');
  expect(attempts).toEqual([1, 2, 3, 4, 1]);
});

const asked = 'https://ilinkai.weixin.qq.com';
// A server without a name of its own leaves the asked one, and a trailing slash is dropped.
// Refused are plain http, a host that merely begins like the platform's, and even another port on
// the same machine.
test.each([
  [asked, undefined, asked],
  [asked, 'https://other.weixin.qq.com/', 'https://other.weixin.qq.com'],
  [asked, 'http://other.weixin.qq.com', undefined],
  [asked, 'https://weixin.qq.com.evil.test', undefined],
  ['https://bots.example', 'https://evil.example', undefined],
  ['http://127.0.0.1:80', 'http://127.0.0.1:81', undefined],
])('asked %s, which names %s: the token goes to %s', (from, named, server) => {
  if (server) expect(chooseServer(from, named)).toBe(server);
  else expect(() => chooseServer(from, named)).toThrow('another domain');
});

test('the address of the platform is encrypted, or on this machine', () => {
  // Plain http passes for localhost alone here; the other host is refused for it.
  expect(readBaseUrl('chat', 'http://localhost:8080/')).toBe('http://localhost:8080');
  expect(() => readBaseUrl('chat', 'http://weixin.test')).toThrow('must be an https address');
});

test('a key comes as it is, or as its digits', () => {
  const key = Buffer.from('0123456789abcdef');
  // The 16 bytes written as 32 hex digits, and those digits in Base64: the second form that
  // parseAesKey() takes.
  const digits = Buffer.from(key.toString('hex')).toString('base64');
  expect(parseAesKey(key.toString('base64'))).toEqual(key);
  expect(parseAesKey(digits)).toEqual(key);
  // 24 bytes are neither a bare key of 16 nor 32 digits.
  expect(() => parseAesKey(Buffer.alloc(24).toString('base64'))).toThrow('got 24 bytes');
});

test('two bots have tokens of their own for the same person, also after a restart', () => {
  const folder = mkdtempSync(join(tmpdir(), 'weixin-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'tokens.json');
  const tokens = new ContextTokens(path);
  tokens.note('one', 'ann', 'a');
  tokens.note('two', 'ann', 'b');
  // A second instance knows only what the first has written to the file, just as after a restart.
  const later = new ContextTokens(path);
  expect(['one', 'two'].map(bot => later.getContextToken(bot, 'ann'))).toEqual(['a', 'b']);
});
