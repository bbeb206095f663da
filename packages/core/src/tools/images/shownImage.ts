/** What the user sees of a picture in the terminal: only a PNG in an open folder is drawn there. */

import { randomBytes } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import type { Config } from '../../config/config.ts';
import { isInOwnFolder } from '../../files/ownFolders.ts';
import { noteOutputFile } from '../../files/sessionFiles.ts';
import type { StructuredDisplay } from '../base/toolTypes.ts';

export interface TerminalImageDisplay extends StructuredDisplay {
  type: 'terminal_image';
  filePath: string;
  mimeType: 'image/png';
}

export function showPng(filePath: string): TerminalImageDisplay {
  return { type: 'terminal_image', filePath, mimeType: 'image/png' };
}

export function isOpenFolder(config: Config, filePath: string): boolean {
  return (
    config.getWorkspaceContext().isPathWithinWorkspace(filePath) || isInOwnFolder(config, filePath)
  );
}

export function getImageFolder(config: Config): string {
  return path.join(config.getStorage().getProjectTempDir(), 'images');
}

/** Under a name that no other file has. */
export async function saveImage(
  config: Config,
  bytes: Uint8Array,
  extension: string,
): Promise<string> {
  const folder = getImageFolder(config);
  const filePath = path.join(folder, `image-${randomBytes(6).toString('hex')}.${extension}`);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await writeFile(filePath, bytes, { flag: 'wx', mode: 0o600 });
  noteOutputFile(config, filePath);
  return filePath;
}
