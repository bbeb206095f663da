/** Pictures that are pasted, dragged onto the terminal or lie in the clipboard. */
import { copyFile, mkdir, stat } from 'node:fs/promises';
import path from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import {
  getClipboardFolder,
  getPastedName,
  notePastedName,
} from '@tarn-code/core/engine/mentions/clipboardFolder';
import { cleanupOldClipboardImages } from '../selection/clipboardImages.ts';

export interface Attachment {
  id: string;
  /** The copy in the clipboard folder. */
  path: string;
  filename: string;
}

export interface PastedPaths {
  imagePaths: string[];
  /** There was a path, and no path was anything else. */
  allImages: boolean;
}

export function classifyPastedImagePaths(pasted: string): PastedPaths {
  const tokens = pasted
    .split(/ (?=@?(?:\/|[a-z]:\\))/i)
    .flatMap(piece => piece.split('\n'))
    .map(token => token.trim())
    .filter(Boolean)
    .map(token => token.replace(/^@/, '').replace(/^['"]/, '').replace(/['"]$/, ''))
    .map(token => token.replaceAll('\\ ', ' '));
  const imagePaths = tokens.filter(isImagePath);
  return { imagePaths, allImages: tokens.length > 0 && imagePaths.length === tokens.length };
}

function isImagePath(file: string): boolean {
  return /\.(?:png|jpe?g|webp|gif|bmp|tiff|heic|heif)$/i.test(file);
}

/** Copies the pictures, since the original may be gone when the prompt is sent. */
export async function attachImages(
  imagePaths: readonly string[],
  targetDir: string,
): Promise<Attachment[]> {
  const attachments: Attachment[] = [];
  for (const imagePath of imagePaths) {
    try {
      const source = path.resolve(targetDir, imagePath);
      if (!(await stat(source)).isFile()) continue;
      const target = await createClipboardImagePath(path.extname(source), attachments.length);
      await copyFile(source, target);
      notePastedName(target, path.basename(source));
      attachments.push(createAttachment(target, attachments.length));
    } catch {
      // Whoever sees no attachment has the path still in the input.
    }
  }
  if (attachments.length > 0) void cleanupOldClipboardImages(Storage.getGlobalTempDir());
  return attachments;
}

/** Where the next picture goes. The names are those that the clean-up looks for. */
export async function createClipboardImagePath(extension: string, index: number): Promise<string> {
  const folder = getClipboardFolder();
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const ending = extension.toLowerCase().replace('.jpeg', '.jpg');
  return path.join(folder, `clipboard-${Date.now()}-${index}${ending}`);
}

export function createAttachment(file: string, index: number): Attachment {
  const filename = getPastedName(file) ?? path.basename(file);
  return { id: `${Date.now()}-${index}`, path: file, filename };
}
