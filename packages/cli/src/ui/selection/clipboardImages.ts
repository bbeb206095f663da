import { readdir, stat, unlink, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import {
  checkClipboardForImage,
  forgetWlPasteTypes,
  getLinuxClipboardTool,
  readLinuxClipboardImage,
  XCLIP_TARGETS,
} from './linuxClipboard.ts';
import { getSystemClipboard } from './systemClipboard.ts';

/** `onUnavailable` is called where pictures of the clipboard can't be read at all. */
export async function clipboardHasImage(onUnavailable?: () => void): Promise<boolean> {
  forgetWlPasteTypes();
  try {
    if (process.platform === 'linux') {
      const tool = getLinuxClipboardTool();
      if (!tool) {
        onUnavailable?.();
        return false;
      }
      return await checkClipboardForImage(
        tool,
        tool === 'wl-paste' ? ['--list-types'] : XCLIP_TARGETS,
      );
    }
    const clipboard = getSystemClipboard();
    if (!clipboard) {
      onUnavailable?.();
      return false;
    }
    return await clipboard.hasImage();
  } catch (error) {
    logger.error('Error checking clipboard for image:', error);
    return false;
  }
}

/**
 * Writes the picture of the clipboard to a file that `createPath` names for its ending. Gives its
 * path, or nothing without a picture.
 */
export async function saveClipboardImage(
  createPath: (extension: string) => Promise<string>,
): Promise<string | undefined> {
  try {
    const image = await readClipboardImage();
    if (!image) return undefined;
    const file = await createPath(image.type === 'image/bmp' ? '.bmp' : '.png');
    await writeFile(file, image.data, { mode: 0o600 });
    return file;
  } catch (error) {
    logger.error('The picture of the clipboard could not be saved:', error);
    return undefined;
  }
}

async function readClipboardImage(): Promise<{ data: Buffer; type: string } | undefined> {
  if (process.platform === 'linux') return await readLinuxClipboardImage();
  const data = await getSystemClipboard()?.readImage();
  return data && { data, type: 'image/png' };
}

/** Never fails: at worst some old pictures stay. */
export async function cleanupOldClipboardImages(targetDir = '.'): Promise<void> {
  try {
    const folder = path.join(targetDir, 'clipboard');
    const names = (await readdir(folder)).filter(name => CLIPBOARD_IMAGE.test(name));
    if (names.length <= MAX_IMAGES) return;
    const images = await Promise.all(
      names.map(async name => {
        const file = path.join(folder, name);
        return { file, usedAt: (await stat(file)).atimeMs };
      }),
    );
    images.sort((one, other) => one.usedAt - other.usedAt);
    for (const { file } of images.slice(0, CLEANUP_COUNT)) await unlink(file);
  } catch {
    // Another session may be tidying up at the same time.
  }
}

const CLIPBOARD_IMAGE = /^clipboard-.*\.(?:png|jpg|webp|heic|heif|tiff|gif|bmp)$/;
const MAX_IMAGES = 100;
const CLEANUP_COUNT = 50;
const logger = createDebugLogger('CLIPBOARD');
