/*
 * Checks which entries the search path keeps, each time on an environment object made for the
 * test, so that the real one stays untouched. Platform and project folder are passed in where they
 * matter.
 */
import { delimiter, resolve } from 'node:path';
import { expect, test } from 'vitest';
import { scrubChildEnvironment } from './envKeys.ts';
import { dropProjectSearchPath } from './searchPath.ts';

test('no program of the current folder is on the search path', () => {
  const first = resolve('/usr/bin');
  const second = resolve('/bin');
  const join = (...entries: string[]) => entries.join(delimiter);
  // The empty entry also means the current folder, so it must go like the relative ones.
  const env = { PATH: join('.', first, '', 'node_modules/.bin', second, '..'), OTHER: '.' };
  dropProjectSearchPath(env, 'linux');
  expect(env).toEqual({ PATH: join(first, second), OTHER: '.' });
});

test('what npx puts in front for the project is gone, what the user has put there stays', () => {
  const project = resolve('/work/clone');
  const list = (...folders: string[]) => folders.map(it => resolve(it)).join(delimiter);
  // The first two folders lie in the project and above it; the third lies elsewhere and stays.
  const PATH = list(
    '/work/clone/node_modules/.bin',
    '/node_modules/.bin',
    '/npx/node_modules/.bin',
  );
  const env = { PATH, npm_execpath: 'npx' };
  dropProjectSearchPath(env, 'linux', project);
  expect(env.PATH).toBe(list('/npx/node_modules/.bin'));
  // Without `npm_execpath` the same entries count as the user's own.
  const own = { PATH };
  dropProjectSearchPath(own, 'linux', project);
  expect(own.PATH).toBe(PATH);
});

test('Windows does not look there either, but for the commands of the user', () => {
  const env: NodeJS.ProcessEnv = {};
  dropProjectSearchPath(env, 'win32');
  expect(env).toEqual({ NoDefaultCurrentDirectoryInExePath: '1' });
  expect(scrubChildEnvironment(env)).toEqual({});
});
