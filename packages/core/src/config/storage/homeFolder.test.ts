/*
 * Checks how the per-user folder is found, with a temporary folder standing in for the user's
 * home. Each test starts from a fresh folder and freshly stubbed variables. Some tests set
 * TARN_HOME directly and resolve it; others write .env files and let preResolveTarnHome carry the
 * value into the environment first.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { preResolveTarnHome, resolveTarnHome } from './homeFolder.ts';

let home: string;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'tarn-home-'));
  mkdirSync(join(home, '.tarn'));
  vi.stubEnv('HOME', home);
  vi.stubEnv('USERPROFILE', home);
  // Must be unset, since preResolveTarnHome returns at once when it is defined. The stub also lets
  // unstubAllEnvs undo what that function writes straight into process.env.
  vi.stubEnv('TARN_HOME', undefined);
});

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

test.each([
  ['', '~/.tarn'],
  ['~', '~'],
  ['~/a//b/', '~/a/b'],
  ['~\\a\\b', '~/a/b'],
  ['~other', resolve('~other')],
  ['state', resolve('state')],
  ['/srv/../state', '/state'],
])('TARN_HOME=%j is %s', (value, expected) => {
  vi.stubEnv('TARN_HOME', value);
  // The table is built before a home exists, so a leading ~ holds its place until here.
  expect(resolveTarnHome()).toBe(expected.replace(/^~(?=\/|$)/, home));
});

test.each([
  ['the first file wins', 'TARN_HOME=/one', 'TARN_HOME=/two', '/one'],
  ['an empty value is none', 'TARN_HOME=', 'TARN_HOME=/two', '/two'],
  ['written with a colon', '', 'A=1\n  export TARN_HOME: ~/moved', '~/moved'],
  ['after a byte-order mark', '\uFEFFTARN_HOME: /one', '', '/one'],
  ['a colon without a blank is no assignment', 'TARN_HOME:/one', '', undefined],
])('%s', (_, inTarnFolder, inHome, expected) => {
  writeFileSync(join(home, '.tarn', '.env'), inTarnFolder);
  writeFileSync(join(home, '.env'), inHome);
  preResolveTarnHome();
  expect(process.env['TARN_HOME']).toBe(expected);
});

test('an empty variable in the environment keeps the files out', () => {
  vi.stubEnv('TARN_HOME', '');
  writeFileSync(join(home, '.env'), 'TARN_HOME=/one');
  preResolveTarnHome();
  expect(resolveTarnHome()).toBe(join(home, '.tarn'));
});
