import { randomBytes } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';

export interface BackgroundShellPlace {
  shellId: string;
  outputPath: string;
}

/** A new id, and where the output of that command goes. */
export function createBackgroundShellPlace(outputFolder: string): BackgroundShellPlace {
  mkdirSync(outputFolder, { recursive: true, mode: 0o700 });
  const shellId = `shell-${randomBytes(4).toString('hex')}`;
  return { shellId, outputPath: join(outputFolder, `${shellId}.output`) };
}
