/*
 * Checks which settings keys are reported as unknown, and how often. The first test writes a user
 * file, loads it and reads the news through one helper; its steps build on each other, because
 * each reading depends on what earlier ones noted on disk. The second calls the key search
 * directly and needs no files.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test, vi } from 'vitest';
import { loadSettings } from './settingsLoader.ts';
import { findUnknownKeys, takeNewsOfUnknownKeys, type WarningPlace } from './unknownKeys.ts';

const files = useTestHome();
const readNews = (place: WarningPlace = 'run') =>
  takeNewsOfUnknownKeys(loadSettings(files.project, { workspaceTrusted: true }), place);

test('each front end tells once of a mistyped key, with the one that was meant', async () => {
  files.write(files.userFile, {
    general: { vimmode: true, language: 'de' },
    ui: { preferredEditor: 'vim' },
    lightning: { speed: 3 },
  });
  // Keys with a close match get a line each and come first; the rest share one line. An unknown
  // section is named as a whole, so `speed` is not mentioned.
  expect(readNews()).toEqual([
    expect.stringMatching(
      /'general.vimmode' in .* is not a setting. Did you mean 'general.vimMode'\?/,
    ),
    expect.stringMatching(/'ui.preferredEditor' in .*mean 'general.preferredEditor'\?/),
    expect.stringMatching(/no settings for 'lightning' in/),
  ]);
  const folder = join(files.userFile, '..');
  // The note is written without being awaited. A second reading before the file exists would find
  // the same keys fresh again.
  await vi.waitFor(() => expect(readdirSync(folder)).toContain('unknown-settings.json'));
  expect(readNews()).toEqual([]);
  expect(readNews('interface')).toHaveLength(3);
  files.write(files.userFile, { general: { vimMod: true } });
  expect(readNews()).toHaveLength(1);
});

test.each([
  ['what the program reads', { $schema: 'x', hooks: { Stop: [] }, mcpServers: { any: {} } }],
  ['keys of the first format', { vimMode: true, theme: 'dark' }],
  ['the file of a newer version', { $version: 99, lightning: true }],
])('nothing is said about %s', (_name, settings) => {
  expect(findUnknownKeys(settings)).toEqual([]);
});
