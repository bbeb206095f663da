/*
 * Checks how the raw arguments of the rename command split into the flag, the name and an unknown
 * option, including `--`, which ends the options.
 */
import { expect, test } from 'vitest';
import { parseArgs } from './renameCommand.ts';

test.each([
  [' My  new\n name ', { auto: false, positional: 'My new name' }],
  ['--AUTO', { auto: true, positional: '' }],
  ['fix --auto login', { auto: true, positional: 'fix login' }],
  ['-- --auto', { auto: false, positional: '--auto' }],
  ['--force name', { auto: false, positional: 'name', unknownFlag: '--force' }],
  ['-x', { auto: false, positional: '-x' }],
])('%j', (raw, parsed) => {
  expect(parseArgs(raw)).toEqual(parsed);
});
