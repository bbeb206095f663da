/** What came over the network and is no text: how to recognise it, and where to put it. */
import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { getErrorMessage } from '../../utils/errors/errors.ts';

export type SavedDownload = { filepath: string; size: number; ext: string } | { error: string };

export function isBinaryContentType(contentType: string | undefined): boolean {
  const type = (contentType ?? '').split(';', 1)[0]?.trim().toLowerCase() ?? '';
  if (type.startsWith('text/') || /\+(json|xml)$/.test(type)) return false;
  if (/^(image|audio|video|font)\//.test(type)) return true;
  const [group, name = ''] = type.split('/');
  if (group !== 'application') return false;
  return (
    BINARY_APPLICATION_TYPES.has(name) ||
    name.startsWith('vnd.openxmlformats') ||
    name.startsWith('vnd.oasis.opendocument')
  );
}

/** The extended form carries the character set, so it wins over the plain one. */
export function filenameFromContentDisposition(header: string | undefined): string | undefined {
  const [, extended] = /filename\*\s*=[^';]{0,100}'[^';]{0,100}'([^;]*)/i.exec(header ?? '') ?? [];
  if (extended?.trim()) return decodePercents(extended.trim());
  const [, plain] = /(?:^|[;\s])filename\s*=\s*"?([^";]*)/i.exec(header ?? '') ?? [];
  return plain?.trim() || undefined;
}

export async function persistBinaryContent(
  bytes: Uint8Array,
  extension: string,
  folder: string,
  id: string,
): Promise<SavedDownload> {
  // The server chooses the extension: it must not lead out of the folder.
  const ext = /^[a-z0-9]{1,10}$/.test(extension) ? extension : 'bin';
  const filepath = path.join(folder, `${id}.${ext}`);
  try {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await writeFile(filepath, bytes, { flag: 'wx', mode: 0o600 });
    return { filepath, size: bytes.byteLength, ext };
  } catch (error) {
    return { error: getErrorMessage(error) };
  }
}

/** `1KB`, `1.5MB`. The unit is chosen before rounding. */
export function formatByteSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} bytes`;
  let size = bytes / 1024;
  let unit = 'KB';
  for (const next of ['MB', 'GB']) {
    if (size < 1024) break;
    size /= 1024;
    unit = next;
  }
  return `${size.toFixed(1).replace(/\.0$/, '')}${unit}`;
}

function decodePercents(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

const BINARY_APPLICATION_TYPES: ReadonlySet<string> = new Set([
  'java-archive',
  'gzip',
  'msword',
  'octet-stream',
  'pdf',
  'vnd.android.package-archive',
  'vnd.ms-excel',
  'vnd.ms-powerpoint',
  'wasm',
  'x-7z-compressed',
  'x-bzip2',
  'x-rar-compressed',
  'x-sqlite3',
  'x-tar',
  'x-xz',
  'zip',
  'zstd',
]);
