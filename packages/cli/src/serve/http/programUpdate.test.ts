/*
 * Checks that only the loader's error code is translated and sets the flag.
 */
import { expect, test } from 'vitest';
import { ProgramUpdatedError, recognizeProgramUpdate, wasProgramUpdated } from './programUpdate.ts';

test('a file of the program that an update has taken away is told as that, and nothing else is', () => {
  const other = new Error('x');
  // This has to come first: the flag belongs to the module, and nothing here sets it back.
  expect([recognizeProgramUpdate(other), wasProgramUpdated()]).toEqual([other, false]);
  const missing = Object.assign(new Error('gone'), { code: 'ERR_PROGRAM_REPLACED' });
  expect(recognizeProgramUpdate(missing)).toBeInstanceOf(ProgramUpdatedError);
  expect(wasProgramUpdated()).toBe(true);
});
