/*
 * Checks which of the folders named by a project reach the merged settings, and how the user's
 * answers to them are stored. The tests write settings and answers into a test home, then compare
 * what is loaded or left on the disk.
 */
import { mkdirSync, readdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { loadSettings } from '../settings/settingsLoader.ts';
import { keepIncludedFolder } from './includedFolders.ts';

const files = useTestHome();

test('a project opens folders of its own, and others only after the word of the user', () => {
  const other = join(files.project, '../other');
  for (const folder of [join(files.project, 'inner'), other]) mkdirSync(folder);
  // The link lies in the project but leads to the home folder. Links are followed before the
  // check, so it counts as foreign.
  symlinkSync(files.home, join(files.project, 'link'));
  const included = ['inner', '~', '../other', 'link'];
  files.write('.tarn/settings.json', { context: { includeDirectories: included } });
  files.write(files.userFile, { context: { includeDirectories: ['~/mine'] } });
  const load = () => loadSettings(files.project, { workspaceTrusted: true });
  const settings = load();
  expect(settings.merged.context?.includeDirectories).toEqual(['~/mine', 'inner']);
  expect(settings.migrationWarnings).toEqual(
    ['~', '../other', 'link'].map(it => expect.stringContaining(`the folder '${it}'`)),
  );
  // The answer is kept under the real path, so it also fits the spelling '../other' in the
  // settings.
  keepIncludedFolder(other, files.project, true);
  expect(load().merged.context?.includeDirectories).toEqual(['~/mine', 'inner', '../other']);
  keepIncludedFolder(other, files.project, false);
  expect(load().merged.context?.includeDirectories).toEqual(['~/mine', 'inner']);
});

test('answers in a damaged file are kept beside the new ones', () => {
  // The closing brace is missing, so no answer can be read from the text, yet it must survive
  // unchanged under another name.
  const damaged = '{ "/one": { "/two": true }, ';
  files.write(join(files.home, '.tarn/included-folders.json'), damaged);
  const other = join(files.project, '../other');
  mkdirSync(other);
  keepIncludedFolder(other, files.project, true);
  const names = readdirSync(join(files.home, '.tarn')).filter(it => it.startsWith('included-'));
  const texts = names.map(name => files.read(join(files.home, '.tarn', name)));
  expect(texts).toEqual([expect.stringContaining(other), damaged]);
});
