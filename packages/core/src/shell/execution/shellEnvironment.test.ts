/*
 * Checks what a command finds in its environment, how its line is prefixed for UTF-8, which
 * scripts can be started by their path and what an abort reason means. The environment is built
 * from `process.env`, so tests stub variables there and `afterEach` puts them back. Where
 * behaviour depends on the system, most tests pass the platform as an argument, so that the
 * Windows cases run elsewhere, too.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { registerSessionModel, unregisterSessionModel } from '../../runtime/sessionModels.ts';
import { BACKGROUND_REASON, getShellAbortReasonKind } from './abortReason.ts';
import {
  applyUtf8Prefix,
  buildShellEnvironment,
  getShellPagerEnv,
  isUnusableScriptEntry,
  normalizePathEnvForWindows,
} from './shellEnvironment.ts';

afterEach(() => vi.unstubAllEnvs());

test('a command gets the model of its own session, and no secret of ours', () => {
  vi.stubEnv('TARN_SERVER_TOKEN', 'secret');
  vi.stubEnv('TARN_CODE_MODEL', 'inherited');
  vi.stubEnv('GITHUB_TOKEN', 'mine');
  registerSessionModel('one', { model: 'big', identity: 'id' });
  const environmentOf = (id: string) => buildShellEnvironment({}, { id, projectDir: '/store' });
  expect(environmentOf('one')).toMatchObject({
    TARN_CODE_SESSION_ID: 'one',
    TARN_CODE_MODEL: 'big',
    TARN_CODE_MODEL_IDENTITY: 'id',
    TARN_CODE_PROJECT_DIR: '/store',
    GITHUB_TOKEN: 'mine',
  });
  expect(environmentOf('one')).not.toHaveProperty('TARN_SERVER_TOKEN');
  // No model is registered for `two`, so the value from this process's own environment stays.
  expect(environmentOf('two')).toMatchObject({ TARN_CODE_MODEL: 'inherited' });
  // `unstubAllEnvs` doesn't undo a registration.
  unregisterSessionModel('one');
});

test.each([
  [undefined, 'linux', 'cat'],
  [undefined, 'win32', ''],
  ['', 'linux', ''],
  ['less', 'win32', 'less'],
] as const)('pager %j on %s: %j', (pager, platform, value) => {
  // Only `undefined` leads to the platform's default. The empty string is a choice of its own and
  // stays empty on Linux.
  expect(getShellPagerEnv(pager, { platform })).toEqual({ PAGER: value });
  const withGit = getShellPagerEnv(pager, { platform, includeGitPager: true });
  expect(withGit).toEqual({ PAGER: value, GIT_PAGER: value });
});

test('no pager or editor that the user has chosen for himself opens for a command', () => {
  vi.stubEnv('MANPAGER', 'less');
  vi.stubEnv('KUBE_EDITOR', 'vim');
  vi.stubEnv('GIT_SEQUENCE_EDITOR', 'vim');
  const environment = buildShellEnvironment({ pager: 'cat', editor: 'true' });
  expect(environment).toMatchObject({ MANPAGER: 'cat', KUBE_EDITOR: 'true', EDITOR: 'true' });
  // Variables found by their ending get the first of the usual values, here that of `EDITOR`, and
  // not the longer `GIT_EDITOR` line with its note.
  expect(environment['GIT_SEQUENCE_EDITOR']).toBe('true');
  // Without an editor in the settings the `EDITOR` variables are left alone, whereas the pager
  // still has a default.
  expect(buildShellEnvironment()).toMatchObject({ MANPAGER: 'cat', KUBE_EDITOR: 'vim' });
});

test("a line means the same whatever the user's own shell makes of it", () => {
  vi.stubEnv('CDPATH', '/home');
  vi.stubEnv('BASHOPTS', 'dotglob');
  vi.stubEnv('PWD', '/home/link');
  const environment = buildShellEnvironment();
  for (const name of ['CDPATH', 'BASHOPTS', 'PWD']) expect(environment).not.toHaveProperty(name);
});

test('Windows gets one search path', () => {
  const env = { Path: 'b;c', PATH: 'a;b', HOME: 'x' };
  // Sorted, `PATH` comes before `Path`, so `a;b` and `b;c` give `a;b;b;c`, and the second `b` is
  // dropped.
  expect(normalizePathEnvForWindows(env, 'win32')).toEqual({ PATH: 'a;b;c', HOME: 'x' });
  // The last merge is remembered. The same names with another value must not get the old result.
  expect(normalizePathEnvForWindows({ ...env, Path: 'd' }, 'win32')['PATH']).toBe('a;b;d');
  expect(normalizePathEnvForWindows(env, 'linux')).toBe(env);
});

test('UTF-8 is asked for on Windows only', () => {
  expect(applyUtf8Prefix('dir', 'cmd', 'win32')).toMatch(/chcp\.com 65001 >nul 2>nul & dir$/);
  expect(applyUtf8Prefix('ls', 'powershell', 'win32')).toBe(
    '[Console]::OutputEncoding=[System.Text.Encoding]::UTF8;ls',
  );
  expect(applyUtf8Prefix('ls', 'bash', 'win32')).toBe('ls');
  expect(applyUtf8Prefix('ls', 'bash', 'linux')).toBe('ls');
});

test('a script can be started by its path only when it names its interpreter', () => {
  const folder = mkdtempSync(join(tmpdir(), 'entry-'));
  // Each case needs a file name of its own, because the verdict is remembered by path.
  const isUnusable = (name: string, content: string, mode: number) => {
    const file = join(folder, name);
    writeFileSync(file, content);
    chmodSync(file, mode);
    return isUnusableScriptEntry(file);
  };
  expect(isUnusable('a.js', '#!/usr/bin/env node\n', 0o755)).toBe(false);
  expect(isUnusable('b.js', 'run()', 0o755)).toBe(true);
  // The first line is right, but without the executable bit the access check throws, which counts
  // as unusable.
  expect(isUnusable('c.js', '#!/usr/bin/env node\n', 0o644)).toBe(true);
  // A missing `#!` matters only for names that end like a script's.
  expect(isUnusable('program', '\x7fELF', 0o755)).toBe(false);
  expect(isUnusableScriptEntry(folder)).toBe(true);
  rmSync(folder, { recursive: true });
});

test.each([
  [BACKGROUND_REASON, 'background'],
  [{ kind: 'cancel' }, 'cancel'],
  [{ kind: 'other' }, 'cancel'],
  ['background', 'cancel'],
  [new Error('background'), 'cancel'],
  [undefined, 'cancel'],
  [null, 'cancel'],
])('the reason %j means %s', (reason, kind) => {
  // Whatever isn't recognised as a move to the background means cancelling, even the bare string
  // `background`.
  expect(getShellAbortReasonKind(reason)).toBe(kind);
});
