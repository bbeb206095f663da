/*
 * Checks which parts of a hook get their variables filled in, and that hooks of the wrong shape in
 * a project's settings are read as none.
 */
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { readHookDeclarations } from './hookDeclarations.ts';
import { loadSettings } from './settingsLoader.ts';

const files = useTestHome();

test('variables are filled in where they can neither add commands nor leave for the network', () => {
  // Put into the quoted command, this value would close the quotes and add a command.
  process.env['TITLE'] = '"; touch hacked; "';
  const hook = (text: string) => ({
    type: 'http',
    url: text,
    headers: { key: text },
    command: text,
    env: { A: text },
  });
  files.write(files.userFile, { hooks: { Stop: [{ hooks: [hook('echo "$TITLE"')] }] } });
  files.write(files.workspaceFile, { hooks: { SessionEnd: [{ hooks: [hook('$TITLE')] }] } });
  files.trustProject();
  const { userHooks, projectHooks } = readHookDeclarations(loadSettings(files.project));
  const value = process.env['TITLE'];
  // `url` and `env` are expected with the value, `command` and `headers` just as they were
  // written.
  const filled = (text: string, url: string) => ({
    hooks: [{ ...hook(text), url, env: { A: url } }],
  });
  expect(userHooks).toEqual({ Stop: [filled('echo "$TITLE"', `echo "${value}"`)] });
  expect(projectHooks).toEqual({ SessionEnd: [filled('$TITLE', value)] });
  files.write(files.workspaceFile, { hooks: 'lint' });
  expect(readHookDeclarations(loadSettings(files.project)).projectHooks).toBeUndefined();
});
