/*
 * Decides whether a folder may become a workspace, and throws the first reason against it:
 * shutdown, an addition under way, the same folder, nesting, then the limit. It runs without an
 * `await` on the registry and the shared set of pending paths. It only reads that set, so a caller
 * has to put its path in before it next waits, or a second request could pass as well.
 */
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { isResolvedPathWithinDirectory } from '@tarn-code/core/utils/paths/paths';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { hostedService } from '../services/hostedService.ts';
import { normalizedScopePath, workspaceRegistrationId } from './workspaceRegistrationId.ts';
import type { WorkspaceProvenance } from './workspaceRuntime.ts';

/** The canonical paths of workspaces that are just being added. */
export const pendingAdditions = hostedService(
  'workspaces on their way',
  (_daemon: ServeDaemon) => new Set<string>(),
);

/** Asks everything in one step, so that of ten requests for one folder a single one passes. */
export function assertWorkspaceRegistrationAdmissible(
  daemon: ServeDaemon,
  workspaceCwd: string,
  provenance: WorkspaceProvenance,
): void {
  const { lifecycle, registry } = daemon;
  const pending = pendingAdditions(daemon);
  // Only makes the error; each caller throws it. The status is 409 unless another one is given.
  const refuse = (message: string, code: string, fields: object = {}, status = 409) =>
    new WorkspaceRegistrationError(message, status, code, { workspaceCwd, ...fields });
  if (lifecycle.isSealed) {
    throw refuse('Daemon is shutting down', 'daemon_ending', {}, 503);
  }
  if (pending.has(workspaceCwd)) {
    throw refuse('Workspace registration is already in progress', 'registration_in_progress');
  }
  const managed = registry.listManagedEntries();
  const served = managed.map(entry => entry.workspaceCwd);
  const scope = normalizedScopePath(workspaceCwd);
  // Compared in normalized form, so that `/a/` is found to be the served `/a`.
  if (served.some(each => normalizedScopePath(each) === scope)) {
    const workspaceId = workspaceRegistrationId(workspaceCwd);
    throw refuse('Workspace is already registered', 'workspace_registered', { workspaceId });
  }
  const isConversation = provenance === 'live-conversation';
  // Conversations without a project lie in the user's home, which may be a project all the same.
  const projects = managed.flatMap(entry => (entry.internal ? [] : [entry.workspaceCwd]));
  // Looks both ways. With `/a/b` served, `/a` is refused by the first search, unless `/a/b` is
  // internal. With `/a` served, `/a/b` is refused by the second, unless it is for a conversation.
  const conflict =
    [...projects, ...pending].find(each => isResolvedPathWithinDirectory(each, workspaceCwd)) ??
    [...served, ...pending].find(
      each => !isConversation && isResolvedPathWithinDirectory(workspaceCwd, each),
    );
  if (conflict !== undefined) {
    const fields = { conflictingWorkspace: conflict };
    throw refuse('Workspace path nests with an existing workspace', 'workspace_nested', fields);
  }
  // Additions under way take up places too: 24 entries and one pending path make 25, and the next
  // project is refused.
  const count = registry.listEntries().length + pending.size;
  if (!isConversation && count >= MAX_REGISTERED_WORKSPACES) {
    throw refuse('Workspace registration limit reached', 'workspace_limit');
  }
}

export class WorkspaceRegistrationError extends ServeError {
  override readonly name = 'WorkspaceRegistrationError';

  constructor(message: string, status: number, code: string, fields: Record<string, unknown>) {
    super(message, { status, code, fields });
  }
}

const MAX_REGISTERED_WORKSPACES = 25;
