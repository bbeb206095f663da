/** The only way by which the daemon reads and changes files, for its clients and for its agents. */
import { basename, dirname, isAbsolute, join } from 'node:path';
import { PathMutexRegistry } from '@tarn-code/acp-bridge/files/pathMutexRegistry';
import type { TextFileMeta } from '@tarn-code/core/files/content/textEncoding';
import { FileDiscoveryService } from '@tarn-code/core/files/fileDiscoveryService';
import { foldCase } from '@tarn-code/core/utils/paths/paths';
import {
  realpathNearestExistingAsync,
  resolveSymlinkChain,
} from '@tarn-code/core/utils/paths/symlinks';
import type { DaemonLog } from '../log/daemonLog.ts';
import type { WorkspaceGenerationGuard } from '../workspaces/generationGuard.ts';
import {
  type PublishedFile,
  type PublishOptions,
  publishNewFile,
  publishReplacement,
} from './atomicPublish.ts';
import { inFolder } from './enterFolder.ts';
import {
  type EntryStatus,
  findByGlob,
  type ListedEntry,
  listFolder,
  type ReadBytes,
  readBytes,
  readStatus,
} from './folderReads.ts';
import { createFsAudit, type FsRequestContext } from './fsAudit.ts';
import { FsError, wrapAsFsError } from './fsError.ts';
import {
  assertTrustedForIntent,
  type FsIntent,
  hasSuspiciousPathPattern,
  type NewFileMode,
} from './pathPolicy.ts';
import { resolveWithinWorkspace } from './resolveWorkspacePath.ts';
import { type ReadText, readTextFromResolvedFile, type TextReadOptions } from './textReads.ts';
import {
  type EditedFile,
  encodeEdit,
  encodeReplacement,
  encodeText,
  type TextEdit,
  type WriteTextAtomicOptions,
} from './textWrites.ts';

export interface WorkspaceFilesOptions {
  /** The canonical path. */
  root: string;
  /**
   * Handed to `assertTrustedForIntent` with each operation, together with its intent.
   */
  trusted: boolean;
  /**
   * `assertOpen` throws once the workspace is closed.
   */
  generationGuard: Pick<WorkspaceGenerationGuard, 'assertOpen'>;
  log: DaemonLog;
  newFileMode: NewFileMode;
}

/** A new one for each request. Paths are those that `resolve` gives. */
export interface WorkspaceFileSystem {
  /**
   * Comes first: the other methods take its result as it is. The intent matters, because for
   * 'stat' a link stays a link, while other intents get the file behind it.
   */
  resolve: (given: string, intent: FsIntent) => Promise<string>;
  stat: (path: string) => Promise<EntryStatus>;
  list: (
    path: string,
    options: { includeIgnored?: boolean; maxEntries: number },
  ) => Promise<ListedEntry[]>;
  glob: (
    pattern: string,
    maxResults: number,
    signal?: AbortSignal,
  ) => Promise<{ matches: string[]; truncated: boolean }>;
  readText: (path: string, options?: TextReadOptions) => Promise<ReadText>;
  readBytes: (path: string, range: { offset: number; maxBytes: number }) => Promise<ReadBytes>;
  /**
   * With 'create' a name that is taken is an error; with 'replace' the current bytes must have the
   * expected hash.
   */
  writeTextAtomic: (
    path: string,
    content: string,
    options: WriteTextAtomicOptions,
  ) => Promise<PublishedFile>;
  /**
   * Without an expected hash the edit still applies only to the bytes it was computed from.
   */
  editText: (path: string, edit: TextEdit) => Promise<PublishedFile>;
  /** Without a look at what is there. */
  writeTextOverwrite: (
    path: string,
    content: string,
    options?: { meta?: TextFileMeta },
  ) => Promise<PublishedFile>;
  /** Makes a new file, and the folders that it lacks. */
  writeBytesAtomic: (path: string, bytes: Uint8Array) => Promise<PublishedFile>;
}

export interface WorkspaceFileSystemFactory {
  forRequest: (context: FsRequestContext) => WorkspaceFileSystem;
  /**
   * Not bound to the root, unlike everything that `forRequest` gives.
   */
  writeSameHostToolText: (context: FsRequestContext, file: ToolWrittenText) => Promise<void>;
}

/** What a tool of an agent writes after its user has allowed it. */
export interface ToolWrittenText {
  /** Absolute. It may lie anywhere. */
  path: string;
  content: string;
  meta?: TextFileMeta;
  /** Of the bytes that the tool has read; empty when there was no file. */
  expectedHash: string;
}

/**
 * Sets up once what all requests share: ignore rules, the mode of new files and the publishing
 * options. Each request then adds only its context for the audit.
 */
export function createWorkspaceFileSystemFactory(
  options: WorkspaceFilesOptions,
): WorkspaceFileSystemFactory {
  const { root, trusted, generationGuard, log, newFileMode } = options;
  // Taken off its object and called alone, so the guard's function must not depend on `this`.
  const { assertOpen } = generationGuard;
  const ignoreRules = new FileDiscoveryService(root);
  // Read and write for the owner alone. Undefined sets no mode here and leaves it to the
  // publishing code.
  const mode = newFileMode === 'owner' ? 0o600 : undefined;
  // `assertOpen` goes along because a workspace can close after the frame's first check, while a
  // write waits for its lock or encodes its text.
  const publishing: PublishOptions = { mode, assertOpen };

  /** What all operations have in common: who may do it, whether it still counts, and its record. */
  const createFrame = (context: FsRequestContext) => {
    const audit = createFsAudit(log, context);
    return async <Result extends object | string>(
      intent: FsIntent,
      path: string,
      work: () => Promise<Result>,
    ): Promise<Result> => {
      const start = performance.now();
      try {
        // Ahead of the trust check, so a closed workspace is reported as closed whatever its
        // trust.
        assertOpen();
        assertTrustedForIntent(trusted, intent);
        const result = await work();
        // What has been written stays written.
        if (intent !== 'write' && intent !== 'edit') assertOpen();
        // `resolve` yields a string, on which `Reflect.get` would throw; `Object` wraps it.
        // Results without a size, such as lists, are recorded with 0.
        const sizeBytes = Number(Reflect.get(Object(result), 'sizeBytes') ?? 0);
        audit.recordAccess({
          intent,
          absolute: path,
          durationMs: performance.now() - start,
          sizeBytes,
        });
        return result;
      } catch (caught) {
        // Whatever `work` or the checks throw ends up here, so callers get an error in one form,
        // with the path attached.
        const error = wrapAsFsError(caught, path);
        // An upload looks for a name that is free.
        if (error.code !== 'file_already_exists')
          audit.recordDenied({ intent, input: path, error });
        throw error;
      }
    };
  };

  /** The file stays the same whatever happens to the folders above, and others wait. */
  const change = (
    path: string,
    write: (file: EditedFile) => Promise<PublishedFile>,
    folderOptions?: { isMade: boolean },
  ): Promise<PublishedFile> => {
    // Its parent folder, which would be entered next, lies outside the workspace.
    if (path === root) throw new FsError('parse_error', 'path names the workspace itself');
    // `target` is built on the folder as `inFolder` hands it over, and must be used for all
    // access; `path` serves for messages and the lock.
    const writeIn = (folder: string) => write({ target: join(folder, basename(path)), path });
    // The lock spans reading, encoding and publishing. If it covered publishing alone, two edits
    // could start from the same text, and the second would be refused or undo the first.
    return lockPath(path, () => inFolder(root, dirname(path), writeIn, folderOptions));
  };
  // For names that must still be free. Encoding runs inside the lock, once the folder exists,
  // since it may need the target.
  const create = (path: string, encode: (target: string) => Promise<Uint8Array>) =>
    change(path, async ({ target }) => publishNewFile(target, await encode(target), publishing), {
      isMade: true,
    });

  return {
    forRequest(context) {
      // One frame for all operations of the request, so their audit records share its context.
      const run = createFrame(context);
      return {
        // The record gets the path as the client spelled it, because no resolved one exists yet.
        resolve: (given, intent) =>
          run(intent, given, () => resolveWithinWorkspace(root, given, intent)),
        stat: path => run('stat', path, () => readStatus(root, path)),
        list: (path, listing) =>
          run('list', path, () => listFolder(root, path, ignoreRules, listing)),
        glob: (pattern, maxResults, signal) =>
          run('glob', root, () => findByGlob(root, pattern, ignoreRules, maxResults, signal)),
        readText: (path, reading = {}) =>
          run('read', path, () => readTextFromResolvedFile(root, path, reading)),
        readBytes: (path, range) => run('read', path, () => readBytes(root, path, range)),
        writeTextAtomic: (path, content, writing) =>
          run('write', path, () => {
            // Only `lineEnding` is of use to `encodeText` here; the mode is ignored.
            if (writing.mode === 'create') {
              return create(path, target => encodeText(target, content, writing));
            }
            return change(path, async file => {
              const bytes = await encodeReplacement(file, content, writing);
              // The hash was already compared when the old text was read. It is passed on because
              // another program, which knows nothing of the lock, may have changed the file since.
              return publishReplacement(file.target, bytes, writing.expectedHash, publishing);
            });
          }),
        editText: (path, edit) =>
          run('edit', path, () =>
            change(path, async file => {
              const { bytes, hash } = await encodeEdit(file, edit);
              // The hash of the text that was edited, not the client's, which may be missing.
              return publishReplacement(file.target, bytes, hash, publishing);
            }),
          ),
        writeTextOverwrite: (path, content, { meta } = {}) =>
          run('write', path, () =>
            change(
              path,
              async ({ target }) => {
                const bytes = await encodeText(target, content, meta);
                // Undefined means no comparison at all, unlike the empty string, which stands for
                // a file that must not exist yet.
                return publishReplacement(target, bytes, undefined, publishing);
              },
              { isMade: true },
            ),
          ),
        // The bytes are final, so nothing is encoded and the target is ignored.
        writeBytesAtomic: (path, bytes) =>
          run('write', path, () => create(path, async () => bytes)),
      };
    },

    async writeSameHostToolText(context, { path, content, meta, expectedHash }) {
      await createFrame(context)('write', path, async () => {
        // Its user has seen the path, and the terminal takes any that the system takes.
        const isRefused = process.platform === 'win32' && hasSuspiciousPathPattern(path);
        // A relative path would depend on the daemon's current folder.
        if (isRefused || !isAbsolute(path)) {
          throw new FsError('parse_error', `path has a form that is not allowed: ${path}`);
        }
        // Links are followed first, so that the file behind a link is replaced and the link itself
        // stays.
        const target = await resolveSymlinkChain(path);
        // Clients lock by resolved paths, so the agent has to lock by the real path, too, or both
        // could write one file at once.
        return lockPath(await realpathNearestExistingAsync(target), async () => {
          const bytes = await encodeText(target, content, meta);
          return publishReplacement(target, bytes, expectedHash, publishing);
        });
      });
    },
  };
}

/** Clients of one workspace and agents of another may change the same file. */
function lockPath<Result>(realPath: string, run: () => Promise<Result>): Promise<Result> {
  // Names that differ only in case can mean one file. Where they are two, sharing a lock costs no
  // more than a wait.
  return pathLocks.runExclusive(foldCase(realPath), run);
}

/**
 * One registry for the whole module. With one per factory, client and agent files of the same
 * workspace, which come from separate factories, would not wait for each other.
 */
const pathLocks = new PathMutexRegistry();
