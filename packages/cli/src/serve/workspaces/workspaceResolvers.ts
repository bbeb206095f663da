import { realpathSync } from 'node:fs';
import { isAbsolute, normalize, posix, resolve, win32 } from 'node:path';
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { getRealPath, isSubpath } from '@tarn-code/core/utils/paths/paths';
import { ConversationRuntimeOwnershipError } from '../conversations/conversationRuntimeErrors.ts';
import type { WorkspaceRegistry, WorkspaceRegistryEntry } from './workspaceRegistry.ts';
import { getActiveRuntime } from './workspaceRegistry.ts';
import { isInternalWorkspaceRuntime, type WorkspaceRuntime } from './workspaceRuntime.ts';

/** By `selector`: the id of a workspace or its absolute path, also one that leads there by a link. */
export function resolveWorkspaceEntry(
  registry: WorkspaceRegistry,
  selector: string,
): WorkspaceRegistryEntry {
  const byId = registry.getEntryByWorkspaceId(selector);
  if (byId) return byId;
  assertPathSelector(selector);
  const found = findByPath(registry.listEntries(), selector);
  if (!found) throw new WorkspaceSelectorError(NOT_REGISTERED);
  return found;
}

function assertPathSelector(selector: string): void {
  if (isPortableAbsolutePath(selector)) return;
  throw new WorkspaceSelectorError('`:workspace` must decode to a workspace id or absolute path');
}

const NOT_REGISTERED =
  'Workspace mismatch: the requested workspace is not registered with this daemon.';

export function resolveWorkspaceRuntime(
  registry: WorkspaceRegistry,
  selector: string,
): WorkspaceRuntime {
  return requireRuntime(resolveWorkspaceEntry(registry, selector));
}

/** The same for the few routes that conversations without a project have, too. */
export function resolveWorkspaceRuntimeWithLiveCompatibility(
  registry: WorkspaceRegistry,
  selector: string,
): WorkspaceRuntime {
  const entry =
    registry.getManagedEntryByWorkspaceId(selector) ??
    registry.getManagedEntryByWorkspaceCwd(selector);
  if (!entry?.internal) return resolveWorkspaceRuntime(registry, selector);
  const [runtime] = getActiveRuntime(entry);
  if (!runtime) throw new ConversationRuntimeOwnershipError();
  return runtime;
}

/** Also of a workspace that is being removed, for what may still come to its end there. */
export function resolveManagedWorkspaceRuntime(
  registry: WorkspaceRegistry,
  selector: string,
): WorkspaceRuntime {
  const managed = registry.listManaged().filter(runtime => !isInternalWorkspaceRuntime(runtime));
  const byId = managed.find(({ workspaceId }) => workspaceId === selector);
  if (byId) return byId;
  assertPathSelector(selector);
  const found = findByPath(managed, selector);
  if (!found) throw new WorkspaceSelectorError(NOT_REGISTERED);
  return found;
}

/** A workspace that is being restarted or removed serves nobody. */
export function requireRuntime(entry: WorkspaceRegistryEntry): WorkspaceRuntime {
  const [runtime] = getActiveRuntime(entry);
  if (!runtime) throw new WorkspaceRuntimeUnavailableError(entry);
  return runtime;
}

/** For sessions that are live: while the workspace is being removed, they may come to their end. */
export function requireRunningRuntime(entry: WorkspaceRegistryEntry): WorkspaceRuntime {
  return entry.state === 'draining' && entry.current
    ? entry.current.runtime
    : requireRuntime(entry);
}

/** Exactly, then by the real path, then by its spelling. */
export function findByPath<Place extends { workspaceCwd: string }>(
  places: readonly Place[],
  path: string,
): Place | undefined {
  const exact = places.find(({ workspaceCwd }) => workspaceCwd === path);
  if (exact) return exact;
  // To look at a network path may take minutes, and tell the user's name to a stranger.
  if (isAbsolute(path) && !isNetworkPath(path)) {
    const real = getRealPath(path);
    const found = places.find(({ workspaceCwd }) => getRealPath(workspaceCwd) === real);
    if (found) return found;
  }
  const spelling = normalizePortably(path);
  return places.find(({ workspaceCwd }) => normalizePortably(workspaceCwd) === spelling);
}

/** For reading: whatever isn't a folder of the workspace means the workspace. */
export function resolveContainedCwd(workspaceRoot: string, cwd: unknown): string {
  return resolveContainedCwdOrFail(workspaceRoot, cwd) ?? workspaceRoot;
}

/** A folder within the workspace. Nothing when it lies elsewhere or isn't there. */
export function resolveContainedCwdOrFail(workspaceRoot: string, cwd: unknown): string | undefined {
  if (cwd === undefined) return workspaceRoot;
  if (typeof cwd !== 'string' || cwd === '') return undefined;
  try {
    const [root, folder] = [realpathSync(workspaceRoot), realpathSync(resolve(workspaceRoot, cwd))];
    return isSubpath(root, folder) ? folder : undefined;
  } catch {
    return undefined;
  }
}

export function isPortableAbsolutePath(path: string): boolean {
  return posix.isAbsolute(path) || /^[a-z]:[\\/]/i.test(path) || isNetworkPath(path);
}

function isNetworkPath(path: string): boolean {
  return /^(?:\\\\|\/\/)[^\\/]/.test(path);
}

function normalizePortably(path: string): string {
  const isWindows = !posix.isAbsolute(path);
  const plain = isWindows ? win32.normalize(path).toLowerCase() : normalize(path);
  return plain.length > 1 ? plain.replace(/(?<![\\/])[\\/]+$/, '') : plain;
}

export class WorkspaceSelectorError extends ServeError {
  override readonly name = 'WorkspaceSelectorError';

  constructor(message: string) {
    super(message, { status: 400, code: 'workspace_mismatch' });
  }
}

export class WorkspaceRuntimeUnavailableError extends ServeError {
  override readonly name = 'WorkspaceRuntimeUnavailableError';

  constructor({ workspaceCwd, state }: Pick<WorkspaceRegistryEntry, 'workspaceCwd' | 'state'>) {
    super(`Workspace ${JSON.stringify(workspaceCwd)} is not available at the moment (${state}).`, {
      status: 503,
      code: 'workspace_runtime_unavailable',
      fields: { workspaceCwd, state },
      retryAfterSeconds: 2,
    });
  }
}
