import path from 'node:path';
import { Storage } from '../../config/storage/storage.ts';

/** Where pasted pictures lie until no session needs them any more. */
export function getClipboardFolder(): string {
  return path.join(Storage.getGlobalTempDir(), 'clipboard');
}

/** By the name of the copy. */
const pastedNames = new Map<string, string>();

/** The copy has a name that tells the user nothing. */
export function notePastedName(copy: string, name: string): void {
  pastedNames.set(path.basename(copy), name);
}

/** The name by which the user knows a picture that he has pasted. */
export function getPastedName(file: string): string | undefined {
  return pastedNames.get(path.basename(file));
}
