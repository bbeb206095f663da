import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import {
  isInternalWorkspaceRuntime,
  type WorkspaceRuntime,
} from '../../workspaces/workspaceRuntime.ts';
import { addTask, parseTaskWish } from './taskChanges.ts';
import { rollbackCronMutation } from './taskRouteSupport.ts';

type TaskHost = Pick<WorkspaceRuntime, 'workspaceCwd' | 'provenance' | 'bridge'>;

/** For the model of a session: the task goes on there, also when the session was closed meanwhile. */
export async function createScheduledTaskWithExistingSession(
  host: TaskHost,
  callerSessionId: string,
  task: unknown,
): Promise<{ id: string }> {
  if (isInternalWorkspaceRuntime(host)) {
    throw new ExistingSessionScheduledTaskCreateError(
      'Only a project keeps schedules that outlast the session. Make one for this session alone.',
      409,
      'no_project',
    );
  }
  assertAtWork(host, callerSessionId);
  try {
    const body = isRecord(task) ? task : {};
    const wish = parseTaskWish({ ...body, sessionId: callerSessionId });
    const { isNew, task: made, ...change } = await addTask(host, wish);
    try {
      assertAtWork(host, callerSessionId);
    } catch (error) {
      // The user has stopped the agent, which will not tell him of this task.
      if (isNew) await rollbackCronMutation(host, change, 'create_scheduled_task');
      throw error;
    }
    return { id: made.id };
  } catch (error) {
    if (!(error instanceof ServeError)) throw error;
    const { status, code } = error;
    throw new ExistingSessionScheduledTaskCreateError(getErrorMessage(error), status, code);
  }
}

/** A prompt that has ended has no right to leave anything behind. */
function assertAtWork({ bridge, workspaceCwd }: TaskHost, sessionId: string): void {
  const summary = bridge.hasSession(sessionId) ? bridge.getSessionSummary(sessionId) : undefined;
  if (summary?.workspaceCwd !== workspaceCwd) {
    throw new ExistingSessionScheduledTaskCreateError(
      'The session does not belong to this workspace.',
      409,
      'session_workspace_mismatch',
    );
  }
  if (summary.hasActivePrompt || summary.activeWorkState !== 'idle') return;
  throw new ExistingSessionScheduledTaskCreateError(
    'The prompt that asks for the schedule has ended.',
    409,
    'prompt_ended',
  );
}

/** Known to the bridge by its name and fields. */
class ExistingSessionScheduledTaskCreateError extends Error {
  override readonly name = 'ExistingSessionScheduledTaskCreateError';
  readonly status: number;
  readonly code: string;

  constructor(message: string, status: number, code: string) {
    super(message);
    this.status = status;
    this.code = code;
  }
}
