/*
 * Checks which answers to a plan mode shell question survive validation. A helper takes a snapshot
 * of a fresh Config, lets the test change that Config, and then validates the answer against the
 * snapshot.
 */
import { expect, test } from 'vitest';
import { Config } from '../config/config.ts';
import {
  type PlanModeShellDecision,
  STALE_APPROVAL_MESSAGE,
  type ToolCallAnswer,
  validatePlanModeShellApproval,
} from './planModeShell.ts';

const args = { command: 'make list' };
const stale = { outcome: 'cancel', payload: { cancelMessage: STALE_APPROVAL_MESSAGE } };

async function validate(answer: ToolCallAnswer, change: (config: Config) => void = () => {}) {
  const config = new Config({ approvalMode: 'plan' });
  // With `not-applicable` the answer would come back unchanged and no check would run.
  const decision: PlanModeShellDecision = {
    classification: 'unknown',
    rawCommand: args.command,
    noApprovalMessage: 'no',
    snapshot: {
      requestArgs: { ...args },
      cwd: config.getTargetDir(),
      approvalMode: 'plan',
      approvalModeGeneration: config.getApprovalModeGeneration(),
    },
  };
  // Has to come after the snapshot is taken; earlier, both sides would hold the changed state.
  change(config);
  const { signal } = new AbortController();
  const call = { config, decision, invocationParams: args };
  return validatePlanModeShellApproval({ ...call, signal, ...answer });
}

// An `updatedInput` is compared by content, so an equal copy still counts as the same command. A
// cancel is never stale: it keeps its `cancelMessage` and loses everything else, such as
// `newContent`.
test.each<[ToolCallAnswer, object]>([
  [{ outcome: 'proceed_once' }, { outcome: 'proceed_once' }],
  [
    { outcome: 'proceed_once', payload: { updatedInput: { ...args } } },
    { outcome: 'proceed_once' },
  ],
  [{ outcome: 'proceed_once', payload: { updatedInput: { command: 'make all' } } }, stale],
  [{ outcome: 'proceed_once', payload: { newContent: 'x' } }, stale],
  [{ outcome: 'proceed_always' }, stale],
  [{ outcome: 'cancel', payload: { newContent: 'x' } }, { outcome: 'cancel' }],
  [
    { outcome: 'cancel', payload: { cancelMessage: 'why?' } },
    { outcome: 'cancel', payload: { cancelMessage: 'why?' } },
  ],
])('%j counts as %j', async (answer, counted) => {
  expect(await validate(answer)).toEqual(counted);
});

test('leaving plan mode and coming back makes an approval stale', async () => {
  const answer: ToolCallAnswer = { outcome: 'proceed_once' };
  // The mode reads `plan` again afterwards, so comparing modes finds no difference; the generation
  // has to tell.
  const leaveAndReturn = (config: Config) => {
    config.setApprovalMode('default');
    config.setApprovalMode('plan');
  };
  expect(await validate(answer, leaveAndReturn)).toEqual(stale);
});
