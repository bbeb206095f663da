/*
 * Drives a plan through both plan mode tools with a real Config and checks in which mode the work
 * goes on. The helper enters plan mode, answers the confirmation and then executes the exit, in
 * that order, because the answer passed to onConfirm decides the mode that execute sets. The tests
 * read the outcome from the config and from the tool's result.
 */
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { ApprovalMode } from '../../config/approvalMode.ts';
import { Config } from '../../config/config.ts';
import { ToolConfirmationOutcome } from '../base/toolTypes.ts';
import { EnterPlanModeTool } from './enterPlanModeTool.ts';
import { ExitPlanModeTool } from './exitPlanModeTool.ts';

const home = useTestHome();
const never = new AbortController().signal;

async function plan(mode: ApprovalMode, outcome: ToolConfirmationOutcome, isTrusted = true) {
  const config = new Config({
    targetDir: home.project,
    approvalMode: mode,
    sessionId: 'plan-test',
    readFolderTrust: () => isTrusted,
  });
  await new EnterPlanModeTool(config).build({}).execute(never);
  expect(config.getApprovalMode()).toBe(ApprovalMode.PLAN);
  // The spaces around the text are there to be trimmed: execute saves "1. Do it.", which the first
  // test reads back.
  const invocation = new ExitPlanModeTool(config).build({ plan: ' 1. Do it. ' });
  const { onConfirm } = await invocation.getConfirmationDetails(never);
  await onConfirm(outcome);
  // A refused exit becomes its message, so that the helper serves both the approved and the
  // refused case.
  const result = await invocation.execute(never).catch((error: Error) => error.message);
  return { config, result };
}

// In the last row the mode before is not DEFAULT, so accepting edits leaves YOLO as it is and does
// not narrow it to AUTO_EDIT.
test.each([
  [ApprovalMode.DEFAULT, ToolConfirmationOutcome.ProceedOnce, ApprovalMode.DEFAULT],
  [ApprovalMode.DEFAULT, ToolConfirmationOutcome.ProceedAlways, ApprovalMode.AUTO_EDIT],
  [ApprovalMode.YOLO, ToolConfirmationOutcome.ProceedAlways, ApprovalMode.YOLO],
])('a plan made in mode %s and answered with %s is carried out in mode %s', async (...given) => {
  const [before, outcome, after] = given;
  const { config, result } = await plan(before, outcome);
  expect(config.getApprovalMode()).toBe(after);
  expect(result).toMatchObject({ llmContent: expect.stringContaining('1. Do it.') });
  expect(await config.loadPlan()).toBe('1. Do it.');
  const place = expect.stringContaining(config.getPlanFilePath());
  expect(result).toMatchObject({ llmContent: place });
  expect(config.takePendingManualPlanExitNotice()).toBeUndefined();
  // Building succeeds, since validation looks only at the text. The mode is checked when the
  // confirmation is asked for.
  const again = new ExitPlanModeTool(config).build({ plan: 'x' });
  await expect(again.getConfirmationDetails(never)).rejects.toThrow('Plan mode is not on');
});

test('without trust in the folder edits are not accepted, and plan mode stays', async () => {
  const { config, result } = await plan(
    ApprovalMode.DEFAULT,
    ToolConfirmationOutcome.ProceedAlways,
    false,
  );
  expect(result).toContain('untrusted folder');
  expect(config.getApprovalMode()).toBe(ApprovalMode.PLAN);
  expect(() => new ExitPlanModeTool(config).build({ plan: '  ' })).toThrow(
    'Parameter "plan" must be a non-empty string.',
  );
});
