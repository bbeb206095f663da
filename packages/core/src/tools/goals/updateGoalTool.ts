/*
 * Records the agent's claim that the Goal is met or blocked, without deciding whether that is
 * true. `run` ties the claim to the current turn through its permit, hands it to the runtime, and
 * translates the outcome into an instruction for the model: stop, go on, or accept that an earlier
 * claim stands.
 */
import type { BlockerKind } from '../../goals/goalVerifier.ts';
import { goalTurnContext } from '../../runtime/asyncContexts.ts';
import { defineTool } from '../base/defineTool.ts';
import { ToolNames } from '../base/toolNames.ts';
import { createFailure, createResult } from '../base/toolResults.ts';
import { Kind } from '../base/toolTypes.ts';

export interface UpdateGoalParams {
  status: 'complete' | 'blocked';
  reason: string;
  evidence_refs?: string[];
  blocker_kind?: BlockerKind;
}

const DESCRIPTION = `Claims that the Goal of this session is met, or that it can not be met. An independent check then reads the evidence after this turn, and nothing but the evidence: what tools have shown and what the user has said. Make the last proof, such as a test run, before you claim, and cite it from ${ToolNames.GET_GOAL}. Only the first claim of a turn counts.`;

const SCHEMA = {
  type: 'object',
  properties: {
    status: {
      type: 'string',
      enum: ['complete', 'blocked'],
      description: 'complete: all of it is met. blocked: you can not get on by yourself.',
    },
    reason: {
      type: 'string',
      minLength: 1,
      description:
        'For each requirement, what shows that it is met; or what stands in the way, in the same words each time it comes up.',
    },
    evidence_refs: {
      type: 'array',
      items: { type: 'string' },
      description: 'The uuids of the evidence that proves it.',
    },
    blocker_kind: {
      type: 'string',
      enum: ['repeated', 'needs_user', 'impossible'],
      description:
        'For blocked. repeated (the default): the same obstacle in three turns, although you tried different ways; needs_user: only the user can decide, give or allow something; impossible: the evidence shows that it can not be done.',
    },
  },
  required: ['status', 'reason'],
  additionalProperties: false,
};

export const UpdateGoalTool = defineTool<UpdateGoalParams>({
  name: ToolNames.UPDATE_GOAL,
  description: DESCRIPTION,
  kind: Kind.Think,
  schema: SCHEMA,
  isOutputMarkdown: false,
  shouldDefer: true,
  describe({ status, reason }) {
    return `Claims the goal as ${status}: ${reason}`;
  },
  async run(params, config) {
    const runtime = config.getGoalRuntime();
    // The permit comes from the async context of the running turn and not from the parameters, so
    // the model cannot name another turn. Outside of a Goal turn there is none, and the claim
    // fails before anything is recorded.
    const permit = goalTurnContext.getStore();
    if (!runtime || !permit) {
      return createFailure('This turn works for no Goal, so there is nothing to claim.');
    }
    // Missing references become an empty list, while a missing `blocker_kind` is left out of the
    // proposal altogether, so that the runtime can tell it was not given.
    const { status, reason, evidence_refs: evidenceRefs = [], blocker_kind } = params;
    const { recorded, readyForVerification, repetition } = runtime.recordTerminalProposal(permit, {
      status,
      reason,
      evidenceRefs,
      ...(blocker_kind && { blockerKind: blocker_kind }),
    });
    // `recorded` is tested first, because the other two values say something about this claim only
    // if it was taken. A claim that is recorded but not ready is an obstacle that has not come up
    // often enough: with a `repetition` of 2, the model reads "turn 2 of three" and is told to
    // keep trying.
    return createResult(
      !recorded
        ? 'This turn has made a claim already, and only the first one counts.'
        : readyForVerification
          ? 'Taken. It is checked as soon as this turn has ended: end your answer now.'
          : `Taken as turn ${repetition} of three with this obstacle. Go on, and try another way around it.`,
    );
  },
});
