/*
 * Checks how art and titles from the settings become a banner, with real files in a temporary
 * folder that is removed at the end. One helper builds a single settings scope, the other joins
 * the scopes and returns only the resolved art.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { LoadedSettings, type SettingsFile } from '../../../config/settings/settings.ts';
import type { Settings } from '../../../config/settingsSchema/settingsSchema.ts';
import { pickAsciiArtTier, resolveCustomBanner, sanitizeArt } from './customBanner.ts';

const folder = mkdtempSync(join(tmpdir(), 'tarn-banner-'));
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * By default the scope lies in the temporary folder, from which relative art paths count. An empty
 * path makes a scope without a file.
 */
function file(ui: Settings['ui'] = {}, path = join(folder, 'settings.json')): SettingsFile {
  return { path, settings: { ui }, originalSettings: {} };
}

function resolve(user: SettingsFile, workspace = file(), isTrusted = true) {
  const settings = new LoadedSettings(file(), file(), user, workspace, isTrusted, new Set());
  return resolveCustomBanner(settings).asciiArt;
}

test('each size comes from the first scope that has it and is trusted', () => {
  const user = file({ customAsciiArt: { small: 'user' } });
  const workspace = file({ customAsciiArt: 'project' });
  // A bare string serves both sizes, so the trusted project wins both. Untrusted, it drops out,
  // and nobody else has a large one.
  expect(resolve(user, workspace)).toEqual({ small: 'project', large: 'project' });
  expect(resolve(user, workspace, false)).toEqual({ small: 'user' });
});

test('a file counts from its settings and must be a plain one', () => {
  writeFileSync(join(folder, 'logo.txt'), '\x1b[31m/\\\n\n');
  const art = { path: 'logo.txt' };
  expect(resolve(file({ customAsciiArt: art }))).toEqual({ small: ' /\\', large: ' /\\' });
  expect(resolve(file({ customAsciiArt: art }, ''))).toEqual({});
  expect(resolve(file({ customAsciiArt: { path: 'missing' } }))).toEqual({});
  // One KiB over the limit of 64.
  writeFileSync(join(folder, 'big.txt'), 'x'.repeat(65 * 1024));
  expect(resolve(file({ customAsciiArt: { path: 'big.txt' } }))).toEqual({});
});

test.skipIf(process.platform === 'win32')('a pipe does not hold up the start', () => {
  // Opening a pipe that nobody writes to blocks, so this test would hang if the file were read
  // before its kind is checked.
  execFileSync('mkfifo', [join(folder, 'pipe')]);
  expect(resolve(file({ customAsciiArt: { path: 'pipe' } }))).toEqual({});
});

test('art is cut to its size', () => {
  // Each of these characters takes two columns, so 120 columns hold 60 of the 61, and 30 of the 40
  // rows stay.
  const art = sanitizeArt(`${`${'漢'.repeat(61)}\t \r\n`.repeat(40)}`);
  expect(art.split('\n')).toEqual(Array(30).fill('漢'.repeat(60)));
  expect(sanitizeArt('\x1b[1m \n\n\t')).toBe('');
});

test('titles are one clean line', () => {
  const ui = { customBannerTitle: ' a\n\x1b[1mb ', customBannerSubtitle: 'x'.repeat(161) };
  const settings = new LoadedSettings(file(), file(), file(ui), file(), true, new Set());
  expect(resolveCustomBanner(settings)).toMatchObject({ title: 'a b', subtitle: 'x'.repeat(160) });
});

// The small art needs 20 + 2 + 30 = 52 columns and the large one 40 + 2 + 30 = 72, so 72 is just
// enough and 51 fits neither.
test.each([
  [60, 's'.repeat(20)],
  [72, 'l'.repeat(40)],
  [51, undefined],
])('in %i columns', (available, art) => {
  const measure = (text: string) => text.length;
  expect(pickAsciiArtTier('s'.repeat(20), 'l'.repeat(40), available, 2, 30, measure)).toBe(art);
});
