import { delimiter, resolve } from 'node:path';
import { expect, test } from 'vitest';
import { dropRelativeSearchPath } from './searchPath.ts';

test('no program of the current folder is on the search path', () => {
  const first = resolve('/usr/bin');
  const second = resolve('/bin');
  const join = (...entries: string[]) => entries.join(delimiter);
  const env = { PATH: join('.', first, '', 'node_modules/.bin', second, '..'), OTHER: '.' };
  dropRelativeSearchPath(env);
  expect(env).toEqual({ PATH: join(first, second), OTHER: '.' });
});
