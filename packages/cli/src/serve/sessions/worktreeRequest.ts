import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { type ParsedBody, RequestError } from '../http/requestParsing.ts';
import { UntrustedWorkspaceError } from '../workspaces/untrustedWorkspace.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';

/** The wish for a worktree. Checking out files may run programs of the project, so it has to be trusted. */
export function parseWorktreeRequest(
  { worktree }: ParsedBody,
  { trusted, workspaceCwd }: WorkspaceRuntime,
): { slug?: string } | undefined {
  if (worktree === undefined) return undefined;
  const slug = isRecord(worktree) ? worktree['slug'] : null;
  if (slug !== undefined && (typeof slug !== 'string' || !slug)) {
    throw new RequestError(
      '`worktree` must be an object with an optional non-empty string `slug`',
      'invalid_worktree',
    );
  }
  if (!trusted) throw new UntrustedWorkspaceError(workspaceCwd);
  return slug === undefined ? {} : { slug };
}
