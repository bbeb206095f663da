import { realpathSync } from 'node:fs';
import { basename, isAbsolute } from 'node:path';
import { findExecutable } from '../../utils/process/findExecutable.ts';

/**
 * The name under which we know a program. With a folder in front it must be the program that the
 * search path gives, since any repository may hold a file called `ls`.
 */
export function getKnownProgramName(command: string): string | undefined {
  if (!/[/\\]/.test(command)) return command;
  if (!isAbsolute(command)) return undefined;
  const name = basename(command);
  const expected = findExecutable(name);
  try {
    return expected && realpathSync(expected) === realpathSync(command) ? name : undefined;
  } catch {
    return undefined;
  }
}
