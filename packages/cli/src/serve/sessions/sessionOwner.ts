import { SessionNotFoundError } from '@tarn-code/acp-bridge/errors/serveErrors';
import type { SessionService } from '@tarn-code/core/sessions/store/sessionService';
import type { WorkspaceRegistry } from '../workspaces/workspaceRegistry.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';
import { storedSessions } from './storedSessions.ts';

/** The workspace in which the session is live, else the one that has stored it. */
export function findSessionOwner(
  registry: WorkspaceRegistry,
  sessionId: string,
): Promise<WorkspaceRuntime | undefined> {
  return findOwner(registry, sessionId, store => store.sessionExists(sessionId));
}

/** Also of an archived session. */
export function findSessionOwnerInAnyState(
  registry: WorkspaceRegistry,
  sessionId: string,
): Promise<WorkspaceRuntime | undefined> {
  return findOwner(registry, sessionId, store => store.sessionExistsInAnyState(sessionId));
}

async function findOwner(
  registry: WorkspaceRegistry,
  sessionId: string,
  isStoredIn: (store: SessionService) => Promise<boolean>,
): Promise<WorkspaceRuntime | undefined> {
  const live = registry.resolveLiveSessionOwner(sessionId);
  if (live) return live;
  for (const runtime of registry.listAll()) {
    if (await isStoredIn(storedSessions(runtime))) return runtime;
  }
  return undefined;
}

export async function requireSessionRuntime(
  registry: WorkspaceRegistry,
  sessionId: string,
): Promise<WorkspaceRuntime> {
  const runtime = await findSessionOwner(registry, sessionId);
  if (!runtime) throw new SessionNotFoundError(sessionId);
  return runtime;
}
