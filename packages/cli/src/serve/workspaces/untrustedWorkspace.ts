import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { ApprovalMode, isStricterMode } from '@tarn-code/core/config/approvalMode';
import type { WorkspaceRuntime } from './workspaceRuntime.ts';

/** The agent allows more where the user has not decided yet: in a terminal it is the user who asks for it. */
export function assertModeFitsTrust(
  { trusted, workspaceCwd }: Pick<WorkspaceRuntime, 'trusted' | 'workspaceCwd'>,
  mode: ApprovalMode,
): void {
  if (trusted || !isStricterMode(ApprovalMode.DEFAULT, mode)) return;
  throw new UntrustedWorkspaceError(workspaceCwd);
}

export class UntrustedWorkspaceError extends ServeError {
  override readonly name = 'UntrustedWorkspaceError';

  constructor(workspaceCwd: string) {
    super(
      `${workspaceCwd} is not trusted. Open it with tarn in a terminal and answer the question about it first.`,
      { status: 403, code: 'untrusted_workspace', fields: { workspaceCwd } },
    );
  }
}
