import { constants } from 'node:fs';
import { lstat, open, realpath, unlink } from 'node:fs/promises';
import { relative, sep } from 'node:path';

/** Reads a screenshot of the host. It gets the file, whatever stands under its name, and no link. */
export async function readPrivatePng(path: string): Promise<Buffer> {
  if ((await lstat(path)).isSymbolicLink()) {
    throw new Error('Host returned a symbolic link screenshot path.');
  }
  const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = constants;
  const file = await open(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  try {
    const { size, ...status } = await file
      .stat()
      .then(it => ({ size: it.size, isFile: it.isFile() }));
    if (!status.isFile || size === 0 || size > MAX_SCREENSHOT_BYTES) {
      throw new Error('Host returned an invalid screenshot file.');
    }
    const bytes = await file.readFile();
    if (!bytes.subarray(0, PNG_SIGNATURE.length).equals(PNG_SIGNATURE)) {
      throw new Error('Host returned a non-PNG screenshot.');
    }
    return bytes;
  } finally {
    await file.close();
  }
}

/** The screen is nobody's business any more. Only what lies in the folder for such files is deleted. */
export async function deleteCapture(path: string, captureDirectory: string): Promise<void> {
  try {
    const [file, folder] = await Promise.all([realpath(path), realpath(captureDirectory)]);
    const inside = relative(folder, file);
    if (inside && inside !== '..' && !inside.startsWith(`..${sep}`)) await unlink(file);
  } catch {
    // It is gone already.
  }
}

const MAX_SCREENSHOT_BYTES = 20 * 1024 * 1024;
const PNG_SIGNATURE = Buffer.from('89504e470d0a1a0a', 'hex');
