/*
 * Checks that a permission rule is added to what the settings file holds at the moment of writing,
 * and that a rule for a project is refused where the project's settings would be the user's own.
 */
import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { createPermissionRuleWriter } from './permissionRuleWriter.ts';
import { loadSettings } from './settings/settingsLoader.ts';

const files = useTestHome();

test('a rule joins those that another session has written since', async () => {
  files.write(files.userFile, { permissions: { allow: ['a'] } });
  const settings = loadSettings(files.project);
  // Written after loading, so `settings` knows only of "a". Without a fresh read, saving "c" would
  // drop "b".
  files.write(files.userFile, { permissions: { allow: ['a', 'b'] } });
  await createPermissionRuleWriter(settings, () => files.project)('user', 'allow', 'c');
  expect(JSON.parse(files.read(files.userFile)).permissions.allow).toEqual(['a', 'b', 'c']);
});

test.each(['the home folder', 'a link to the user file'])(
  'a rule for a project does not become one for every project: %s',
  async place => {
    files.write(files.userFile, {});
    const folder = place === 'the home folder' ? files.home : files.project;
    if (folder === files.project) {
      mkdirSync(join(folder, '.tarn'), { recursive: true });
      // The project's path now leads to the user's file, though the two paths differ as text.
      symlinkSync(files.userFile, join(folder, '.tarn/settings.json'));
    }
    const write = createPermissionRuleWriter(loadSettings(folder), () => folder);
    await expect(write('project', 'allow', 'Bash')).rejects.toThrow('every project');
    // The refusal has to come before anything is written.
    expect(files.read(files.userFile)).toBe('{}');
  },
);
