import type { Config } from '@tarn-code/core/config/config';
import type { ConversationEvent } from '@tarn-code/core/engine/conversation/conversation';
import { extractTodoPlanFromDisplay } from '@tarn-code/core/sessions/updates/todoPlans';
import { ToolNames } from '@tarn-code/core/tools/base/toolNames';

type PlanRevision = ReturnType<Config['getSessionWorkflowPlanRevision']>;

/** The todo items by which the session works from now on. */
export function noteTodoPlan(config: Config, event: ConversationEvent): void {
  if (event.type !== 'calls_finished') return;
  for (const { request, response } of event.calls) {
    if (request.name !== ToolNames.TODO_WRITE) continue;
    const plan = extractTodoPlanFromDisplay(response.resultDisplay);
    if (!plan) continue;
    const { planId = '', todos } = plan;
    const todoIds = todos.flatMap(({ id }) => id ?? []);
    config.setSessionWorkflowPlanRevision({ planId, sourceCallId: request.callId, todoIds });
  }
}

/** Whether the session still works by the items beside which the user has read a plan. */
export function isCurrentPlan(config: Config, seen: PlanRevision): boolean {
  if (!seen) return true;
  const current = config.getSessionWorkflowPlanRevision();
  return current?.planId === seen.planId && current.sourceCallId === seen.sourceCallId;
}
