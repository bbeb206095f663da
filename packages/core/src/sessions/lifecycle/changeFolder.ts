/** A session can go on in another folder. Its files go with it, since they lie with their project. */
import { access, cp, mkdir, rename, rm } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { ApprovalMode } from '../../config/approvalMode.ts';
import { isDerivedConfig } from '../../config/derivedConfig.ts';
import { Storage } from '../../config/storage/storage.ts';
import type { FileDiscoveryService } from '../../files/fileDiscoveryService.ts';
import { WorkspaceContext } from '../../files/workspaceContext.ts';
import { moveSessionPrSidecar } from '../../git/platforms/sessionPullRequests.ts';
import { getActiveWorktree } from '../../git/worktrees/activeWorktree.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import type { FileHistoryService } from '../fileHistory/fileHistoryService.ts';
import { getPlansDir, type PlanningSession } from '../plans/planFiles.ts';
import type { ChatRecordingService } from '../recording/chatRecordingService.ts';
import {
  flushRuntimeStatusWrites,
  queueRuntimeStatusWrite,
  type RegisteredSession,
  refreshCurrentRuntimeStatus,
} from '../sidecars/sessionRegistration.ts';
import {
  getAttachmentFolder,
  getSessionFilePath,
  getSessionIdOfPrSidecar,
  getSidecarPath,
  SIDECAR_KINDS,
} from '../store/sessionPaths.ts';
import { tellProjectChange } from './projectChanges.ts';

/** What a session that moves to another folder has to offer. */
export interface MovableSession extends RegisteredSession, PlanningSession {
  /** An editor's agent has many sessions in one process, so none of them moves the process itself. */
  experimentalZedIntegration?: boolean;
  targetDir: string;
  hasChangedFolder: boolean;
  storage: Storage;
  /** Made anew when it is next asked for. */
  fileDiscoveryService: FileDiscoveryService | undefined;
  getWorkspaceContext(): WorkspaceContext;
  getApprovalMode(): ApprovalMode;
  setApprovalMode(mode: ApprovalMode): void;
  isTrustedFolder(): boolean | undefined;
  reinitializeLsp(): Promise<unknown>;
  getChatRecordingService(): ChatRecordingService | undefined;
  getFileHistoryService(): FileHistoryService | undefined;
  getLlmClient():
    | {
        isTurnRunning(): boolean;
        addWorkingDirectoryChangedContext(from: string, to: string): Promise<void>;
      }
    | undefined;
  refreshHierarchicalMemory(): Promise<void>;
  getExtensionManager(): { followFolder(): Promise<void> } | undefined;
  getSubagentManager(): { refreshCache(): Promise<void> } | undefined;
  /** Makes the service anew. */
  startService(name: 'sessionService'): Promise<void>;
}

export interface ChangeDirectoryOptions {
  /** The process serves other sessions too, so its own folder stays. */
  skipProcessChdir?: boolean;
  /**
   * For another working tree of the same project. The session's files stay where they are, and so does
   * the user's trust. Possible while the agent works: the caller tells the model.
   */
  keepsProject?: boolean;
  /**
   * The session's files stay with the project that it belongs to, while settings, trust and tools follow
   * the folder. For a daemon, which would lose a session that goes elsewhere.
   */
  keepsRecords?: boolean;
}

/** Gives the new folder. Whatever fails leaves the session where it was. */
export async function changeWorkingDirectory(
  config: MovableSession,
  folder: string,
  {
    skipProcessChdir = config.experimentalZedIntegration ?? false,
    keepsProject = false,
    keepsRecords = false,
  }: ChangeDirectoryOptions = {},
): Promise<string> {
  if (isDerivedConfig(config)) {
    throw new Error('Derived Configs cannot change the working directory');
  }
  const oldDirectory = config.getTargetDir();
  const directory = WorkspaceContext.resolveAndValidateDir(
    Storage.resolvePath(folder, oldDirectory),
  );
  const worktree = keepsProject ? undefined : getActiveWorktree(config);
  if (worktree) {
    throw new Error(
      `The session works in the worktree "${worktree.slug}". Ask the agent to leave it before you go to another folder.`,
    );
  }
  const isBusy = !keepsProject && config.getLlmClient()?.isTurnRunning();
  if (moving.has(config) || isBusy) {
    throw new Error('The working folder can only change while the agent is not working.');
  }
  if (directory === oldDirectory) return directory;

  moving.add(config);
  try {
    // Its paths count from the old folder, so it has to be there before they change.
    const fileHistory = config.getFileHistoryService();
    const roots = WorkspaceContext.resolveRootDirectories(directory);
    if (!skipProcessChdir) process.chdir(directory);
    const oldStorage = config.getStorage();
    const project = keepsRecords ? oldStorage.getProjectRoot() : directory;
    const storage = keepsProject
      ? oldStorage
      : new Storage(project, oldStorage.getRuntimeBaseDir(), directory);
    const enterFolder = () => {
      config.targetDir = directory;
      config.hasChangedFolder ||= !keepsProject;
      config.storage = storage;
    };
    if (storage.getProjectDir() === oldStorage.getProjectDir()) enterFolder();
    else {
      await prepareSessionArtifactMigration(config, oldStorage, storage, oldDirectory, {
        skipProcessChdir,
        onMoved: enterFolder,
      });
    }
    config.fileDiscoveryService = undefined;
    config.getWorkspaceContext().applyRootDirectories(roots);
    const isPrivileged = !HARMLESS_MODES.has(config.getApprovalMode());
    if (isPrivileged && config.isTrustedFolder() === false) {
      config.setApprovalMode(ApprovalMode.DEFAULT);
    }
    await fileHistory?.changeWorkingDirectory(directory);
    await refreshCurrentRuntimeStatus(config, project);
    await settleIn(config, oldDirectory, keepsProject);
    return directory;
  } finally {
    moving.delete(config);
  }
}

const moving = new WeakSet<object>();

const HARMLESS_MODES: ReadonlySet<ApprovalMode> = new Set([
  ApprovalMode.PLAN,
  ApprovalMode.DEFAULT,
]);

/** The session is there by now, so nothing of this may fail it. */
async function settleIn(
  config: MovableSession,
  oldDirectory: string,
  keepsProject: boolean,
): Promise<void> {
  try {
    getPlansDir(config);
  } catch (error) {
    debugLogger.warn('The plans folder of the old project is not used here:', error);
    config.plansDirectory = undefined;
  }
  if (keepsProject) return;
  await attemptAll([() => config.startService('sessionService')]);
  await takeInProject(config, oldDirectory);
  await attemptAll([
    () =>
      config.getLlmClient()?.addWorkingDirectoryChangedContext(oldDirectory, config.getTargetDir()),
  ]);
}

/** For a session that has come to a project, or to another verdict about the one it works in. */
export async function takeInProject(
  config: Pick<
    MovableSession,
    'getSubagentManager' | 'getExtensionManager' | 'refreshHierarchicalMemory' | 'reinitializeLsp'
  >,
  from: string,
): Promise<void> {
  await attemptAll([
    () => tellProjectChange(config, from),
    () => config.getSubagentManager()?.refreshCache(),
    () => config.getExtensionManager()?.followFolder(),
    () => config.refreshHierarchicalMemory(),
    // Servers may take long to start. A failure is recorded with their status.
    () => void config.reinitializeLsp().catch(() => {}),
  ]);
}

async function attemptAll(steps: ReadonlyArray<() => unknown>): Promise<void> {
  for (const step of steps) {
    try {
      await step();
    } catch (error) {
      debugLogger.warn('A step after the change of the folder failed:', error);
    }
  }
}

export interface MigrationOptions extends ChangeDirectoryOptions {
  /** Called before anything else is written into the transcript. */
  onMoved?: () => void;
}

/** Moves the session's files to another project, while no process writes them. */
export async function prepareSessionArtifactMigration(
  config: MovableSession,
  oldStorage: Storage,
  newStorage: Storage,
  oldDirectory: string,
  { skipProcessChdir = false, onMoved }: MigrationOptions = {},
): Promise<void> {
  const recorder = config.getChatRecordingService();
  try {
    recorder?.finalize();
    await recorder?.flush();
  } catch (error) {
    debugLogger.debug(
      'Continuing session artifact migration after chat recording settle failed:',
      error,
    );
  }
  await flushRuntimeStatusWrites(config);

  const newPath = getSessionFilePath(newStorage, config.getSessionId());
  const move = async (adopt?: (path: string) => Promise<void>) => {
    await announceFolder(config, newStorage.getProjectRoot(), [oldStorage, newStorage]);
    await moveCurrentSessionArtifacts(config, oldStorage, newStorage);
    try {
      await adopt?.(newPath);
    } catch (error) {
      await moveCurrentSessionArtifacts(config, newStorage, oldStorage);
      throw error;
    }
    onMoved?.();
  };
  try {
    await (recorder ? recorder.moveTranscript(move) : move());
  } catch (error) {
    await rm(newStorage.getRuntimeStatusPath(config.getSessionId())).catch(() => {});
    await announceFolder(config, oldStorage.getProjectRoot(), [oldStorage]);
    if (!skipProcessChdir) returnTo(oldDirectory);
    throw error;
  }
}

/**
 * The first record of the transcript names the folder in which the session began. Only the file beside
 * it makes it a session of another one, so that has to be there first, in case the process ends now.
 */
async function announceFolder(
  config: MovableSession,
  workDir: string,
  places: readonly Storage[],
): Promise<void> {
  if (!config.runtimeStatusEnabled) return;
  const sessionId = config.getSessionId();
  const tarnVersion = config.getCliVersion();
  for (const storage of places) {
    queueRuntimeStatusWrite(config, async () => {
      const { writeRuntimeStatus } = await import('../sidecars/runtimeStatus.ts');
      const path = storage.getRuntimeStatusPath(sessionId);
      await writeRuntimeStatus(path, { sessionId, workDir, tarnVersion });
    });
  }
  await flushRuntimeStatusWrites(config);
}

function returnTo(directory: string): void {
  try {
    process.chdir(directory);
  } catch (error) {
    debugLogger.warn(
      'Failed to roll back working directory after session artifact migration failed',
      error,
    );
  }
}

/** All or none. */
export async function moveCurrentSessionArtifacts(
  config: Pick<MovableSession, 'getSessionId'>,
  oldStorage: Storage,
  newStorage: Storage,
  moveOne: (from: string, to: string) => Promise<void> = moveSessionFile,
): Promise<void> {
  const done: Array<readonly [from: string, to: string]> = [];
  try {
    for (const [from, to] of getCurrentSessionArtifactMoves(config, oldStorage, newStorage)) {
      if (!(await exists(from))) continue;
      await mkdir(dirname(to), { recursive: true });
      await moveOne(from, to);
      done.push([from, to]);
    }
  } catch (error) {
    for (const [from, to] of done.reverse()) {
      try {
        await mkdir(dirname(from), { recursive: true });
        await moveOne(to, from);
      } catch (failure) {
        debugLogger.warn('Failed to roll back moved session artifact', failure);
      }
    }
    throw error;
  }
}

export function getCurrentSessionArtifactMoves(
  config: Pick<MovableSession, 'getSessionId'>,
  oldStorage: Storage,
  newStorage: Storage,
): Array<readonly [from: string, to: string]> {
  const sessionId = config.getSessionId();
  const list = (storage: Storage) => [
    getSessionFilePath(storage, sessionId),
    storage.getRuntimeStatusPath(sessionId),
    ...SIDECAR_KINDS.map(kind => getSidecarPath(storage, kind, sessionId)),
    getAttachmentFolder(storage, sessionId),
  ];
  const targets = list(newStorage);
  return list(oldStorage).map((from, index) => [from, targets[index] ?? from]);
}

/** The pull requests of a session are written by others, too, and may be known in both places. */
function moveSessionFile(from: string, to: string): Promise<void> {
  return getSessionIdOfPrSidecar(basename(from)) === undefined
    ? moveFile(from, to)
    : moveSessionPrSidecar(from, to);
}

/** Also to another file system. Then there are two files for a moment, but never none. */
export async function moveFile(
  from: string,
  to: string,
  files: Pick<typeof import('node:fs/promises'), 'rename' | 'rm'> = { rename, rm },
): Promise<void> {
  try {
    await files.rename(from, to);
    return;
  } catch (error) {
    if (!hasErrorCode(error, 'EXDEV')) throw error;
  }
  await cp(from, to, { recursive: true });
  try {
    await files.rm(from, { recursive: true });
  } catch (error) {
    await files.rm(to, { recursive: true, force: true }).catch(() => {});
    throw error;
  }
}

async function exists(path: string): Promise<boolean> {
  try {
    await access(path);
    return true;
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return false;
    throw error;
  }
}

const debugLogger = createDebugLogger('CONFIG');
