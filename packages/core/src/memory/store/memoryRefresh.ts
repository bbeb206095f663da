/** Keeps indexes and instructions in step with what has been written. */
import { createDebugLogger } from '../../log/debugLogger.ts';
import {
  classifyWrittenMemoryScope,
  didWriteTeamMemory,
  getWrittenPath,
  type WriteCandidate,
} from '../scope/writtenScopes.ts';
import {
  rebuildManagedAutoMemoryIndex,
  rebuildTeamMemoryIndex,
  rebuildUserAutoMemoryIndex,
} from './memoryIndex.ts';
import { isManagedMemoryPath } from './memoryPaths.ts';

export interface MemoryLogOptions {
  /** Tells apart the sessions of a caller that refreshes many. */
  logContext?: string;
}

export interface RefreshedSession {
  /**
   * A session without this method is treated as one without memory, and nothing is refreshed.
   */
  isManagedMemoryAvailable?(): boolean;
  getProjectRoot(): string;
  refreshHierarchicalMemory(): Promise<void>;
  getLlmClient(): { refreshSystemInstruction(): Promise<void> } | undefined;
}

/** True when a memory was written and everything that tells of it is up to date. */
export async function refreshMemoryAfterManagedWrite(
  config: RefreshedSession,
  candidates: readonly WriteCandidate[],
  options: MemoryLogOptions = {},
): Promise<boolean> {
  try {
    if (!config.isManagedMemoryAvailable?.()) return false;
    const projectRoot = config.getProjectRoot();
    // A candidate for which no written path can be told is no memory. Paths are judged against the
    // project root, and the memories of project, user and team all count.
    const isMemory = (candidate: WriteCandidate) => {
      const path = getWrittenPath(candidate, projectRoot);
      return path !== undefined && isManagedMemoryPath(path, projectRoot);
    };
    // Calls that touched no memory end here, before any index is rebuilt or instruction is read
    // again.
    if (!candidates.some(isMemory)) return false;
    // The indexes come first, since instructions that are read again before them could still carry
    // the old lines.
    await rebuildWrittenMemoryIndexes(candidates, projectRoot, options);
    await refreshMemoryInstruction(config, options);
    return true;
  } catch (error) {
    // A failed rebuild or refresh is caught and logged in its own step and doesn't lead here, so
    // the result is still true then. What arrives here is an error from outside those steps, such
    // as one from judging a path.
    warn('refreshMemoryAfterManagedWrite', options, error);
    return false;
  }
}

export async function rebuildWrittenMemoryIndexes(
  candidates: readonly WriteCandidate[],
  projectRoot: string,
  options: MemoryLogOptions = {},
): Promise<void> {
  // The set makes one rebuild out of many writes: two files in the project's memory and one in the
  // user's give two rebuilds, not three.
  const scopes = new Set(candidates.map(it => classifyWrittenMemoryScope(it, projectRoot)));
  // A scope without writes puts `false` into the list, which `Promise.all` passes through. Each
  // rebuild catches its own error, so one that fails neither stops the others nor rejects the
  // whole.
  await Promise.all([
    scopes.has('project') &&
      rebuildManagedAutoMemoryIndex(projectRoot).catch(error =>
        warn('rebuildManagedAutoMemoryIndex', options, error),
      ),
    scopes.has('user') &&
      rebuildUserAutoMemoryIndex().catch(error =>
        warn('rebuildUserAutoMemoryIndex', options, error),
      ),
    didWriteTeamMemory(candidates, projectRoot) &&
      rebuildTeamMemoryIndex(projectRoot).catch(error =>
        warn('rebuildTeamMemoryIndex', options, error),
      ),
  ]);
}

/** Reads the texts that instruct the model again. The second step also follows a failed first one. */
export async function refreshMemoryInstruction(
  config: RefreshedSession,
  options: MemoryLogOptions = {},
): Promise<void> {
  await config
    .refreshHierarchicalMemory()
    .catch(error => warn('refreshHierarchicalMemory', options, error));
  // Without a client the optional call skips the rest of the chain, `.catch` included, and there
  // is nothing to wait for.
  await config
    .getLlmClient()
    ?.refreshSystemInstruction()
    .catch(error => warn('refreshSystemInstruction', options, error));
}

function warn(step: string, { logContext }: MemoryLogOptions, error: unknown): void {
  logger.warn(`${logContext ? `${logContext}: ` : ''}${step} failed:`, error);
}

const logger = createDebugLogger('MEMORY');
