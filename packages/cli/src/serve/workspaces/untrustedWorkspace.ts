import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';

export class UntrustedWorkspaceError extends ServeError {
  override readonly name = 'UntrustedWorkspaceError';

  constructor(workspaceCwd: string) {
    super(
      `${workspaceCwd} is not trusted. Open it with tarn in a terminal and answer the question about it first.`,
      { status: 403, code: 'untrusted_workspace', fields: { workspaceCwd } },
    );
  }
}
