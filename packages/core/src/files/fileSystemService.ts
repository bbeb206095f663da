import { constants } from 'node:fs';
import { access, mkdir, stat, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { atomicWriteFile, isIrreplaceable } from '../utils/files/atomicWrite.ts';
import {
  needsUtf8Bom,
  prepareTextFileContentAsync,
  type ReadTextFileRequest,
  type ReadTextFileResponse,
  readTextFileStandard,
  type TextFileMeta,
} from './content/textEncoding.ts';

export interface WriteTextFileRequest {
  path: string;
  content: string;
  /** What reading the file gave, so that it keeps its form. */
  _meta?: TextFileMeta;
  /** Ends the wait for an editor that holds the text. What has begun on the disk is brought to its end. */
  signal?: AbortSignal | undefined;
}

/**
 * The files that tools read and change. An editor or the daemon puts a service of its own in this
 * place, so every tool goes through the session's service and never to the disk itself.
 */
export interface FileSystemService {
  readTextFile(request: ReadTextFileRequest): Promise<ReadTextFileResponse>;
  writeTextFile(request: WriteTextFileRequest): Promise<void>;
  /** Its texts may be newer than the files. */
  readonly holdsUnsavedText?: boolean;
  /**
   * Whether the text is still the one that was read or written last. There where times on the disk
   * say little, because the text may lie unsaved in an editor. Nothing when that is not known.
   */
  isAsLastSeen?(path: string, signal?: AbortSignal): Promise<boolean | undefined>;
  /**
   * Where the file lies whose status and bytes count. There where writes are kept away from the real
   * files; such a service makes the folders of new files itself.
   */
  locate?(path: string): Promise<string>;
}

/** A tool that looks at a file beside the service asks for its place first. */
export async function locateFile(
  config: { getFileSystemService(): FileSystemService | undefined },
  filePath: string,
): Promise<string> {
  return (await config.getFileSystemService()?.locate?.(filePath)) ?? filePath;
}

export class StandardFileSystemService implements FileSystemService {
  readTextFile(request: ReadTextFileRequest): Promise<ReadTextFileResponse> {
    return readTextFileStandard(request);
  }

  /**
   * A link stays a link: its target gets the text, and keeps its mode. A file with several names keeps
   * them all, which only works when it is written in its place.
   */
  async writeTextFile({ path: filePath, content, _meta }: WriteTextFileRequest): Promise<void> {
    const status = await stat(filePath).catch(() => undefined);
    const isNew = !status;
    // Replacing a file takes no right to write to it; but who has protected it wants it to stay.
    if (!isNew) await access(filePath, constants.W_OK);
    const meta = isNew && needsUtf8Bom(filePath) ? { bom: true, ..._meta } : _meta;
    const { data, encoding } = await prepareTextFileContentAsync(filePath, content, meta);
    await putIntoFile(filePath, data, { encoding });
  }
}

/** Whatever is known by the path stays: links, names and mode. */
export async function putIntoFile(
  filePath: string,
  data: string | Uint8Array,
  { encoding }: { encoding?: BufferEncoding | undefined } = {},
): Promise<void> {
  const form = encoding ? { encoding } : {};
  const status = await stat(filePath).catch(() => undefined);
  if (!status) await mkdir(path.dirname(filePath), { recursive: true });
  if (status && status.nlink > 1) return await writeFile(filePath, data, form);
  try {
    await atomicWriteFile(filePath, data, form);
  } catch (error) {
    if (!isIrreplaceable(error)) throw error;
    // Where that fails too, the error names this file and no temporary one.
    await writeFile(filePath, data, form);
  }
}
