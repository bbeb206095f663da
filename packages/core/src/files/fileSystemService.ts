import { constants } from 'node:fs';
import { access, open, readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import {
  type AtomicCommitOptions,
  atomicWriteFile,
  isIrreplaceable,
} from '../utils/files/atomicWrite.ts';
import { readEntryStatus, readFileState, readFileStatus } from '../utils/files/fileStatus.ts';
import { makeFolder } from '../utils/files/makeFolder.ts';
import { resolveSymlinkChain } from '../utils/paths/symlinks.ts';
import {
  needsUtf8Bom,
  type PreparedTextFile,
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
  async readTextFile(request: ReadTextFileRequest): Promise<ReadTextFileResponse> {
    const state = readFileState(request.path);
    const { content, _meta } = await readTextFileStandard(request);
    return { content, _meta: { ..._meta, state } };
  }

  /**
   * A link stays a link: its target gets the text, and keeps its mode. A file with several names keeps
   * them all, which only works when it is written in its place.
   */
  async writeTextFile({ path: filePath, content, _meta }: WriteTextFileRequest): Promise<void> {
    const { data, encoding } = await prepareTextForFile(filePath, content, _meta);
    await putIntoFile(filePath, data, {
      ...(encoding && { encoding }),
      assertCanCommit() {
        if (_meta?.state === undefined || _meta.state === readFileState(filePath)) return;
        throw new Error(
          `${filePath} was changed by another program at the same moment, so nothing was written. Read the file again, then repeat the change on its current text.`,
        );
      },
    });
  }
}

/** What the text becomes in this file. Fails for a file that may not be written to. */
export async function prepareTextForFile(
  filePath: string,
  content: string,
  given?: TextFileMeta,
): Promise<PreparedTextFile> {
  const isNew = !readFileStatus(filePath);
  // Replacing a file takes no right to write to it; but who has protected it wants it to stay.
  if (!isNew) await access(filePath, constants.W_OK);
  const meta = isNew && needsUtf8Bom(filePath) ? { bom: true, ...given } : given;
  return await prepareTextFileContentAsync(filePath, content, meta);
}

export type PutIntoFileOptions = Pick<
  AtomicCommitOptions,
  'encoding' | 'mode' | 'noFollow' | 'assertCanCommit'
>;

/** Whatever is known by the path stays: links, names, owner and mode. */
export async function putIntoFile(
  filePath: string,
  data: string | Uint8Array,
  options: PutIntoFileOptions = {},
): Promise<void> {
  const { encoding, noFollow, assertCanCommit } = options;
  const status = (noFollow ? readEntryStatus : readFileStatus)(filePath);
  if (!status) {
    // A link may lead to a file that is not there yet.
    const folder = path.dirname(noFollow ? filePath : await resolveSymlinkChain(filePath));
    if (!readFileStatus(folder)) await makeFolder(folder);
  }
  const writeInPlace = async () => {
    const before = status?.isFile() ? await readFile(filePath).catch(() => undefined) : undefined;
    await assertCanCommit?.();
    const link = noFollow ? O_NOFOLLOW : 0;
    if (!before) {
      const flag = O_WRONLY | O_TRUNC | O_CREAT | link;
      return await writeFile(filePath, data, { ...(encoding && { encoding }), flag });
    }
    const bytes = typeof data === 'string' ? Buffer.from(data, encoding) : data;
    try {
      await overwrite(filePath, bytes, O_WRONLY | link);
    } catch (error) {
      // On a full disk the old text still fits: it had its room until now.
      await overwrite(filePath, before, O_WRONLY | link).catch(() => {});
      throw error;
    }
  };
  // A new file in the place of a colleague's would no longer be his.
  const isForeign = status !== undefined && !mayGiveTo(status.uid);
  if (status?.isFile() && (status.nlink > 1 || isForeign)) return await writeInPlace();
  try {
    await atomicWriteFile(filePath, data, options);
  } catch (error) {
    if (!isIrreplaceable(error)) throw error;
    // Where that fails too, the error names this file and no temporary one.
    await writeInPlace();
  }
}

/** At no moment is the file empty, in which the process could be killed. */
async function overwrite(filePath: string, bytes: Uint8Array, flags: number): Promise<void> {
  const file = await open(filePath, flags);
  try {
    await file.writeFile(bytes);
    await file.truncate(bytes.length);
  } finally {
    await file.close();
  }
}

/** Only root can give files away. Windows knows no such owners. */
function mayGiveTo(owner: number): boolean {
  const user = process.geteuid?.() ?? 0;
  return user === 0 || user === owner;
}

// Windows has no flag for links.
const { O_WRONLY, O_TRUNC, O_CREAT, O_NOFOLLOW = 0 }: typeof constants = constants;
