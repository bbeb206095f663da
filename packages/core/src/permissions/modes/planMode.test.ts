import { expect, test } from 'vitest';
import { Config } from '../../config/config.ts';
import { deriveConfig } from '../../config/derivedConfig.ts';

test('plan mode knows what follows it, and needs trust for more than questions', () => {
  let trusted: boolean | undefined;
  // Trust is read through the variable, so it can change midway. While undecided it lets
  // `auto-edit` pass: only `false` refuses.
  const config = new Config({ readFolderTrust: () => trusted });
  const state = () => [config.getApprovalMode(), config.getPlanExecutionMode()];
  config.setPlanMode(true, 'auto-edit');
  expect(state()).toEqual(['plan', 'auto-edit']);
  config.setPlanMode(false, 'auto-edit');
  expect(state()).toEqual(['auto-edit', undefined]);

  trusted = false;
  expect(() => config.setPlanMode(true, 'yolo')).toThrow('Cannot enable privileged');
  expect(() => config.setPlanMode(true, 'plan')).toThrow('Plan is not an execution approval mode');
  expect(() => deriveConfig(config).setPlanMode(true, 'default')).toThrow('Derived Configs');
  // The refusals come before the mode is touched, so nothing is left half switched.
  expect(state()).toEqual(['auto-edit', undefined]);
  config.setPlanMode(true, 'default');
  config.setApprovalMode('default');
  expect(state()).toEqual(['default', undefined]);
});

test('each conversation hears once that plan mode was left by hand', () => {
  const config = new Config({ approvalMode: 'plan' });
  const agent = deriveConfig(config, { approvalMode: 'plan' });
  config.setApprovalMode('yolo');
  // The agent is still in plan mode itself, so the exit of its session gives it no notice.
  expect(agent.takePendingManualPlanExitNotice()).toBeUndefined();
  expect(config.takePendingManualPlanExitNotice()).toEqual({ version: 1, currentMode: 'yolo' });
  expect(config.takePendingManualPlanExitNotice()).toBeUndefined();
  // Version 0 is not the current exit, so this changes nothing. Version 1 below is: the seen
  // version falls from 1 to 0, and the notice is due again.
  config.restorePendingManualPlanExitNotice(0);
  expect(config.takePendingManualPlanExitNotice()).toBeUndefined();
  config.restorePendingManualPlanExitNotice(1);
  expect(config.takePendingManualPlanExitNotice()).toBeDefined();

  agent.setApprovalMode('default');
  expect(agent.takePendingManualPlanExitNotice()?.currentMode).toBe('default');
  expect(config.takePendingManualPlanExitNotice()).toBeUndefined();

  config.setApprovalMode('plan');
  // An accepted plan raises the version too, to 2, but as `clear`, which gives no notice.
  config.setApprovalMode('default', { approvedPlanExit: true });
  expect(config.takePendingManualPlanExitNotice()).toBeUndefined();
});

test.each([
  [
    ['a', ' ', 'b', 'a'],
    ['a', 'b'],
  ],
  [['', ' '], undefined],
])('a plan with the todo items %j stands for %j', (todoIds, expected) => {
  // `approved: false` has to be dropped on the way: `toEqual` overlooks an undefined property, but
  // not a `false` one.
  const revision = { planId: 'p', sourceCallId: 'c', todoIds, approved: false };
  const config = new Config({ sessionWorkflowEnabled: true });
  deriveConfig(config).setSessionWorkflowPlanRevision(revision);
  expect(config.getSessionWorkflowPlanRevision()).toEqual(
    expected && { planId: 'p', sourceCallId: 'c', todoIds: expected },
  );
  config.setSessionWorkflowPlanRevision({ ...revision, planId: ' ' });
  expect(config.getSessionWorkflowPlanRevision()).toBeUndefined();
});

test('a subagent has a todo reminder of its own', () => {
  const config = new Config();
  config.startActiveTodoWorkChain('p1');
  config.setActiveTodoReminder('p1', 'open');
  const agent = deriveConfig(config);
  expect(agent.takeActiveTodoReminder('p1', true)).toBeUndefined();
  agent.startActiveTodoWorkChain('p2');
  // Cleared for the agent only: the session still has its reminder for `p1` and carries it over to
  // `p3`.
  agent.setActiveTodoReminder('p1', undefined);
  config.startAutomaticActiveTodoWorkChain('p3', 'p1');
  expect(config.takeActiveTodoReminder('p3', true)).toBe('open');
  config.startActiveTodoWorkChain('p4');
  expect(config.takeActiveTodoReminder('p3', true)).toBeUndefined();
});
