import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { createPermissionRuleWriter } from './permissionRuleWriter.ts';
import { loadSettings } from './settings/settingsLoader.ts';

const files = useTestHome();

test('a rule joins those that another session has written since', async () => {
  files.write(files.userFile, { permissions: { allow: ['a'] } });
  const settings = loadSettings(files.project);
  files.write(files.userFile, { permissions: { allow: ['a', 'b'] } });
  await createPermissionRuleWriter(settings, () => files.project)('user', 'allow', 'c');
  expect(JSON.parse(files.read(files.userFile)).permissions.allow).toEqual(['a', 'b', 'c']);
});

test('a rule for the home folder as a project does not become one for every project', async () => {
  files.write(files.userFile, {});
  const write = createPermissionRuleWriter(loadSettings(files.home), () => files.home);
  await expect(write('project', 'allow', 'Bash')).rejects.toThrow('every project');
  expect(files.read(files.userFile)).toBe('{}');
});
