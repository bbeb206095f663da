import { randomBytes } from 'node:crypto';
import { accessSync, constants, mkdirSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createDebugLogger } from '../../log/debugLogger.ts';

export interface BackgroundShellPlace {
  shellId: string;
  outputPath: string;
}

/** A new id, and where the output of that command goes. Never fails. */
export function createBackgroundShellPlace(outputFolder: string): BackgroundShellPlace {
  const shellId = `shell-${randomBytes(4).toString('hex')}`;
  return { shellId, outputPath: join(findWritableFolder(outputFolder), `${shellId}.output`) };
}

/** In a container the user's home is often read-only. */
function findWritableFolder(wanted: string): string {
  try {
    mkdirSync(wanted, { recursive: true, mode: 0o700 });
    accessSync(wanted, constants.W_OK);
    return wanted;
  } catch (error) {
    log.warn('The output of background commands goes to the temporary folder:', error);
  }
  try {
    substitute ??= mkdtempSync(join(tmpdir(), 'tarn-shells-'));
    return substitute;
  } catch {
    // The write that follows fails, and says what is wrong.
    return wanted;
  }
}

let substitute: string | undefined;

const log = createDebugLogger('SHELL');
