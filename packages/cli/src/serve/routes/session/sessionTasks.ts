import type { WorkflowTaskAction } from '@tarn-code/acp-bridge/bridge/sessions/sessionOperations';
import { BACKGROUND_WORK_KINDS } from '@tarn-code/core/agents/background/backgroundWork';
import { parseGoalControlRequest } from '@tarn-code/core/goals/goalControlRequest';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { RequestError } from '../../http/requestParsing.ts';
import type { SessionCall } from '../../sessions/sessionGuards.ts';
import { MAX_VIRTUAL_SESSION_ID_PART_LENGTH } from '../../sessions/subagents/virtualSessionIds.ts';
import { onSession } from './onSession.ts';

/** What goes on beside the conversation, and what it works for. A project without trust has no workflows. */
export function registerSessionTasks(routes: ServeRoutes): void {
  const { read, change } = onSession(routes);

  read('/tasks', ({ runtime, sessionId, request }) =>
    runtime.bridge.getSessionTasksStatus(sessionId, {
      includeWorkflows: runtime.trusted && request.query['includeWorkflows'] === 'true',
    }),
  );

  change('post', '/tasks/:taskId/cancel', call => {
    const { runtime, sessionId, body } = call;
    const taskId = requireParam(call, 'taskId');
    const taskKind = BACKGROUND_WORK_KINDS.find(kind => kind === body['kind']);
    if (!taskKind) {
      const kinds = BACKGROUND_WORK_KINDS.map(kind => `"${kind}"`).join(', ');
      throw new RequestError(`\`kind\` must be one of ${kinds}`);
    }
    if (taskKind === 'workflow' && !runtime.trusted) {
      return { cancelled: false, reason: 'disabled' };
    }
    return runtime.bridge.cancelSessionTask(sessionId, { taskId, taskKind }, call.context);
  });

  change('post', '/tasks/:taskId/workflow-action', call => {
    const { runtime, sessionId, body } = call;
    const taskId = requireParam(call, 'taskId');
    const action = WORKFLOW_ACTIONS.find(each => each === body['action']);
    if (!action) {
      throw new RequestError(
        '`action` must be "pause", "resume", "retry", "rerun", "delete-history", or "run-saved"',
      );
    }
    if (!runtime.trusted) return { changed: false };
    return runtime.bridge.controlSessionWorkflowTask(sessionId, { taskId, action }, call.context);
  });

  read('/agent-trace', ({ runtime, sessionId, request }) => {
    const { rootAgentId } = request.query;
    if (rootAgentId === undefined) return runtime.bridge.getSessionAgentTrace(sessionId);
    const isAgentId =
      typeof rootAgentId === 'string' &&
      rootAgentId !== '' &&
      rootAgentId.length <= MAX_VIRTUAL_SESSION_ID_PART_LENGTH;
    if (isAgentId) return runtime.bridge.getSessionAgentTrace(sessionId, { rootAgentId });
    throw new RequestError('`rootAgentId` must be a non-empty agent id', 'invalid_root_agent_id');
  });

  read('/saved-workflows/:name', call => {
    const { runtime, sessionId } = call;
    const name = requireParam(call, 'name');
    return runtime.trusted
      ? runtime.bridge.getSessionSavedWorkflow(sessionId, { name })
      : { v: 1, sessionId, name, workflow: null };
  });

  change('post', '/goal', ({ runtime, sessionId, body, context }) => {
    const request = parseGoalControlRequest({ ...body });
    if (request) return runtime.bridge.controlSessionGoal(sessionId, { request }, context);
    throw new RequestError('Invalid Goal control request', 'invalid_goal_control_request');
  });
}

function requireParam({ params }: SessionCall, name: string): string {
  const value = params[name];
  if (value) return value;
  throw new RequestError(`\`${name}\` route parameter is required`);
}

const WORKFLOW_ACTIONS: readonly WorkflowTaskAction[] = [
  ...(['pause', 'resume', 'retry', 'rerun', 'delete-history', 'run-saved'] as const),
];
