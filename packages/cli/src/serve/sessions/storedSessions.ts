import { SessionService } from '@tarn-code/core/sessions/store/sessionService';
import { hostedService } from '../services/hostedService.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';

/** The sessions of a workspace as they lie on the disk. */
export const storedSessions = hostedService(
  'stored sessions',
  ({ workspaceCwd, sessionRuntimeBaseDir }: WorkspaceRuntime) =>
    new SessionService(workspaceCwd, { runtimeBaseDir: sessionRuntimeBaseDir }),
);
