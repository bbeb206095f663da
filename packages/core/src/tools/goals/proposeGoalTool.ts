/*
 * Lets the agent propose a Goal, which is set only once the user has agreed. `confirm` merely
 * builds the question, from the present Goal and the new objective; `run` prepares the goal turns,
 * applies the proposal and tells the model to end its answer, since the work begins with the next
 * turn.
 */
import { applyPendingGoalProposal, proposalPromptHeadline } from '../../goals/goalProposal.ts';
import { defineTool } from '../base/defineTool.ts';
import { ToolNames } from '../base/toolNames.ts';
import { createFailure } from '../base/toolResults.ts';
import { Kind } from '../base/toolTypes.ts';

export interface ProposeGoalParams {
  objective: string;
}

const DESCRIPTION =
  'Proposes a Goal for this session, which the user then accepts or refuses. Use it only when he wants you to work on something until it is done. Write an objective that a stranger could check: what has to be true in the end, and how that shows.';

const SCHEMA = {
  type: 'object',
  properties: {
    objective: { type: 'string', minLength: 1, description: 'What has to be true in the end.' },
  },
  required: ['objective'],
  additionalProperties: false,
};

export const ProposeGoalTool = defineTool<ProposeGoalParams>({
  name: ToolNames.PROPOSE_GOAL,
  description: DESCRIPTION,
  kind: Kind.Other,
  schema: SCHEMA,
  isOutputMarkdown: false,
  shouldDefer: true,
  describe(params) {
    return params.objective;
  },
  permission: 'ask',
  /** From then on the agent works by itself: no rule and no mode agrees to that. */
  needsUser: true,
  async confirm(params, config) {
    // Undefined without a runtime; the headline is then made without a present Goal.
    const current = config.getGoalRuntime()?.getSnapshot().goal;
    return {
      type: 'info',
      title: 'Set a Goal',
      hideAlwaysAllow: true,
      prompt: `${proposalPromptHeadline(current)} Objective: ${params.objective}`,
      // Nothing is done on consent itself, because the Goal is set in `run`.
      onConfirm: async () => {},
    };
  },
  async run(params, config) {
    // Loaded on demand, so that the module is not needed until a Goal is really being set.
    const { startGoalTurns } = await import('../../goals/goalTurns.ts');
    const result = await applyPendingGoalProposal(await startGoalTurns(config), params);
    // A proposal can still be turned down after the user's consent; the model then gets the reason
    // as a failed result, not as an exception.
    if (!result.applied) {
      return createFailure(`The Goal was not set: ${result.reason}`);
    }
    const text = `The Goal is set: ${result.goal.objective}`;
    return {
      llmContent: `${text}\nEnd your answer; the work begins with the next turn.`,
      returnDisplay: text,
    };
  },
});
