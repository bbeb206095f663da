import { delimiter, resolve } from 'node:path';
import { expect, test } from 'vitest';
import { scrubChildEnvironment } from './envKeys.ts';
import { dropRelativeSearchPath } from './searchPath.ts';

test('no program of the current folder is on the search path', () => {
  const first = resolve('/usr/bin');
  const second = resolve('/bin');
  const join = (...entries: string[]) => entries.join(delimiter);
  const env = { PATH: join('.', first, '', 'node_modules/.bin', second, '..'), OTHER: '.' };
  dropRelativeSearchPath(env, 'linux');
  expect(env).toEqual({ PATH: join(first, second), OTHER: '.' });
});

test('Windows does not look there either, but for the commands of the user', () => {
  const env: NodeJS.ProcessEnv = {};
  dropRelativeSearchPath(env, 'win32');
  expect(env).toEqual({ NoDefaultCurrentDirectoryInExePath: '1' });
  expect(scrubChildEnvironment(env)).toEqual({});
});
