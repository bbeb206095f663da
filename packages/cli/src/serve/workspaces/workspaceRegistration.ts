/*
 * Adds, renames, removes and restores the workspaces that a daemon serves. Each change touches up
 * to three places: the registry entry, the runtime that serves it now, and the store on disk.
 * Adding builds the runtime first and stores last, while removal ends the runtime before the
 * stored record goes. Restoring reads the store once and sends each path through the same
 * registration as a new one, but without storing it again. Paths on their way in stand in a set of
 * pending additions that belongs to the daemon.
 */
import { stat } from 'node:fs/promises';
import { withTimeLimit } from '@tarn-code/core/utils/async/timeLimit';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { workspaceRuntimeRemoval } from '../runner/runtimeHooks.ts';
import { createPublishedRuntime } from '../runner/runtimePublication.ts';
import { validateAndCanonicalizeWorkspaceInput } from '../runner/startupChecks.ts';
import { hostedService } from '../services/hostedService.ts';
import { disposeRuntime } from './disposeRuntime.ts';
import {
  assertWorkspaceRegistrationAdmissible,
  pendingAdditions,
  WorkspaceRegistrationError,
} from './registrationAdmission.ts';
import {
  normalizeWorkspaceDisplayName,
  validateWorkspacePath,
  WorkspaceRegistrationStore,
} from './registrationStore.ts';
import { removeWorkspace } from './runtimeLifecycle.ts';
import { workspaceRegistrationId } from './workspaceRegistrationId.ts';
import type { WorkspaceRegistryEntry } from './workspaceRegistry.ts';

/**
 * The primary workspace must be in the registry before this factory runs, as primaryEntry throws
 * without one.
 */
export const registrationStore = hostedService(
  'stored workspaces',
  ({ registry }: ServeDaemon) => new WorkspaceRegistrationStore(registry.primaryEntry.workspaceCwd),
);

/** Adds a workspace. What fails takes back what stood before it. */
export async function registerWorkspace(
  daemon: ServeDaemon,
  given: unknown,
  { persist = false, displayName = '' }: { persist?: boolean; displayName?: unknown } = {},
): Promise<WorkspaceRegistryEntry> {
  const name = normalizeWorkspaceDisplayName(displayName);
  const workspaceCwd = readWorkspaceInput(given);
  // No await lies between this check and the add to the pending set, so no other registration can
  // slip in between. Both get the canonical path.
  assertWorkspaceRegistrationAdmissible(daemon, workspaceCwd, 'registered');
  const pending = pendingAdditions(daemon);
  pending.add(workspaceCwd);
  try {
    const entry = await addRuntime(daemon, workspaceCwd, name);
    if (persist) {
      try {
        await registrationStore(daemon).add(workspaceCwd, name);
        // Only after the store has taken it: until then the entry has no record there that these
        // ids could name.
        setRegistrationIds(entry, [entry.workspaceId]);
      } catch (error) {
        await removeWorkspace(daemon, entry, { force: true });
        throw error;
      }
    }
    return entry;
  } finally {
    // After a failure too, else the path would stay marked as pending.
    pending.delete(workspaceCwd);
  }
}

/** Gives it another name, also after the next start. */
export async function renameWorkspace(
  daemon: ServeDaemon,
  entry: WorkspaceRegistryEntry,
  displayName: unknown,
): Promise<void> {
  const name = normalizeWorkspaceDisplayName(displayName);
  // The store goes first. When it rejects, entry and runtime both keep the old name.
  await registrationStore(daemon).setDisplayNameByIds(entry.registrationIds, name);
  entry.displayName = name;
  // The entry hands its name to each later runtime, but the present one has its own copy.
  if (entry.current) entry.current.runtime.displayName = name;
}

/** First the workspace, then what is stored of it: else one that can't be ended would come back half. */
export async function unregisterWorkspace(
  daemon: ServeDaemon,
  entry: WorkspaceRegistryEntry,
  options: { force: boolean },
): Promise<void> {
  await removeWorkspace(daemon, entry, options);
  await registrationStore(daemon).removeByIds(entry.registrationIds);
}

/**
 * Brings back what was stored, a few at a time. A folder that is missing stays in the file: it may lie on a
 * disk that isn't plugged in.
 */
export async function restoreRegisteredWorkspaces(daemon: ServeDaemon): Promise<void> {
  const { log } = daemon;
  let stored: ReturnType<WorkspaceRegistrationStore['read']>;
  try {
    stored = registrationStore(daemon).read();
  } catch (error) {
    log.warn(`the stored workspaces can't be read: ${getErrorMessage(error)}`);
    return;
  }
  // The workers below share this copy. As shift() runs without an await, no two of them get the
  // same path. With six stored paths, four start at once, and the fifth goes to whichever worker
  // is free first.
  const waiting = [...stored.workspaces];
  const restoreNext = async (): Promise<void> => {
    for (let path = waiting.shift(); path !== undefined; path = waiting.shift()) {
      // Caught for each path, so that one failure costs neither this worker its next path nor the
      // others theirs.
      try {
        // A mount that doesn't answer keeps only this one waiting.
        await stat(path);
        // From the path as it is stored, because the stored names are looked up by this id.
        const id = workspaceRegistrationId(path);
        const displayName = stored.displayNames?.[id] ?? '';
        // An entry that is there already is kept and only gets the id. Registration leaves persist
        // off, since the path comes from the store.
        const entry =
          daemon.registry.getEntryByWorkspaceId(id) ??
          (await registerWorkspace(daemon, path, { displayName }));
        setRegistrationIds(entry, [id]);
      } catch (error) {
        log.warn(`the workspace ${path} is not served: ${getErrorMessage(error)}`);
      }
    }
  };
  await Promise.all(Array.from({ length: RESTORED_AT_ONCE }, restoreNext));
}

/** Clients that come back right after a restart find their workspaces, unless a disk keeps them waiting. */
export async function restoreRegisteredWorkspacesSoon(daemon: ServeDaemon): Promise<void> {
  const makeError = () => new Error('The stored workspaces take longer.');
  const restored = restoreRegisteredWorkspaces(daemon);
  // The limit ends the waiting, not the restoring: nothing here cancels it, and later workspaces
  // still appear in the registry. The catch keeps a timeout from reaching the caller.
  await withTimeLimit(restored, RESTORE_WAIT_MS, makeError).catch(() => {});
}

async function addRuntime(
  daemon: ServeDaemon,
  workspaceCwd: string,
  displayName: string | undefined,
): Promise<WorkspaceRegistryEntry> {
  const { runtime, policyRevision } = await createPublishedRuntime(daemon, {
    workspaceCwd,
    provenance: 'registered',
  });
  // The daemon may have begun to end while the runtime was being built. The registry doesn't know
  // this runtime yet, so it has to be disposed of here.
  if (daemon.lifecycle.isSealed) {
    await disposeRuntime(daemon, runtime, 'daemon_shutdown');
    throw new WorkspaceRegistrationError('Daemon is shutting down', 503, 'daemon_ending', {});
  }
  // Must come before add(), which copies the name from the runtime into the entry.
  runtime.displayName = displayName;
  const entry = daemon.registry.add(runtime, policyRevision);
  daemon.log.info('workspace added', { workspaceCwd, trusted: runtime.trusted });
  await workspaceRuntimeRemoval.runtimeAdded(daemon, runtime);
  return entry;
}

/**
 * Rename and unregister find the stored record by the ids on the entry. A later runtime gets a
 * copy from there, the current one has to be told here.
 */
function setRegistrationIds(entry: WorkspaceRegistryEntry, ids: readonly string[]): void {
  entry.registrationIds = ids;
  if (entry.current) entry.current.runtime.registrationIds = ids;
}

function readWorkspaceInput(given: unknown): string {
  try {
    return validateAndCanonicalizeWorkspaceInput(validateWorkspacePath(given, 'cwd'), 'workspace');
  } catch (error) {
    throw new WorkspaceRegistrationError(getErrorMessage(error), 400, 'workspace_invalid', {});
  }
}

/**
 * With fewer paths than this, the surplus workers find the list empty and end at once.
 */
const RESTORED_AT_ONCE = 4;
const RESTORE_WAIT_MS = 500;
