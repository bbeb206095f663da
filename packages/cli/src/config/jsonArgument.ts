import { readFileSync, statSync } from 'node:fs';
import { stripComments } from 'jsonc-parser';

/** The text of an option that takes a file, in which comments are allowed, or the JSON itself. */
export function readJsonArgument(argument: string): string {
  if (!isFile(argument)) {
    if (/^\s*[[{]/.test(argument)) return argument;
    throw new Error(`There is no file ${argument}.`);
  }
  return stripComments(readFileSync(argument, 'utf8').replace(/^\uFEFF/, ''));
}

function isFile(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch {
    // A long JSON text is no possible file name, and the system says so with an error of its own.
    return false;
  }
}
