/*
 * Checks what a change of the approval mode brings with it: the refusal in an untrusted folder,
 * the record of a plan exit, the rules set aside for `auto`, and the limit a session puts on its
 * agents. Sessions are real configs, and agents are derived from them with a mode of their own.
 * Only the permission manager is a stub, which writes down its calls.
 */
import { expect, test } from 'vitest';
import type { ApprovalMode } from '../../config/approvalMode.ts';
import { Config } from '../../config/config.ts';
import type { PermissionManager } from '../permissionManager.ts';
import { deriveApprovalModeConfig } from './setApprovalMode.ts';

test.each([
  [true, 'yolo', true],
  [undefined, 'yolo', true],
  [false, 'plan', true],
  [false, 'default', true],
  [false, 'auto-edit', false],
  [false, 'auto', false],
  [false, 'yolo', false],
] satisfies Array<[boolean | undefined, ApprovalMode, boolean]>)(
  'trust %s: %s is allowed: %s',
  (trusted, mode, isAllowed) => {
    const config = new Config({ readFolderTrust: () => trusted });
    if (isAllowed) {
      config.setApprovalMode(mode);
      expect(config.getApprovalMode()).toBe(mode);
      return;
    }
    expect(() => config.setApprovalMode(mode)).toThrow('untrusted folder');
    // Trust is checked first, so a refused change leaves even the generation at 0.
    expect([config.getApprovalMode(), config.getApprovalModeGeneration()]).toEqual(['default', 0]);
  },
);

test('leaving plan mode by hand is told, an accepted plan is not', () => {
  const config = new Config({ approvalMode: 'auto-edit' });
  config.setApprovalMode('plan');
  expect(config.getPrePlanMode()).toBe('auto-edit');
  config.setApprovalMode('default');
  expect(config.getManualPlanExitNoticeEventState()).toEqual({ version: 1, kind: 'manual-exit' });
  config.setApprovalMode('plan');
  config.setApprovalMode('auto-edit', { approvedPlanExit: true });
  // Entering plan mode raises no version, each exit does: 1 by hand, then 2 for the accepted plan.
  expect(config.getManualPlanExitNoticeEventState()).toEqual({ version: 2, kind: 'clear' });
});

test('dangerous rules come back when nobody works in auto mode any more', () => {
  const calls: string[] = [];
  const config = new Config();
  config.permissionManager = {
    stripDangerousRulesForAutoMode: () => void calls.push('strip'),
    restoreDangerousRules: () => void calls.push('restore'),
  } as Partial<PermissionManager> as PermissionManager;

  const one = deriveApprovalModeConfig(config, 'auto');
  const two = deriveApprovalModeConfig(one.config, 'auto');
  expect([two.config.getApprovalMode(), config.getApprovalMode()]).toEqual(['auto', 'default']);
  one.cleanup();
  // A second cleanup must not count. The holds go 1, 2, then 1 after the first cleanup; one more
  // off would make 0 and restore the rules while `two` still works in `auto`.
  one.cleanup();
  // The session takes a hold of its own, so the count is 2 again and `two.cleanup()` leaves 1.
  // Only the change to `default` brings it to 0.
  config.setApprovalMode('auto');
  two.cleanup();
  expect(calls).toEqual(['strip']);
  config.setApprovalMode('default');
  expect(calls).toEqual(['strip', 'restore']);
});

test.each([
  // An agent that was started in one mode, with its own, and what the user switches to meanwhile.
  ['yolo', 'yolo', 'default', 'default'],
  ['auto-edit', 'auto-edit', 'plan', 'plan'],
  ['default', 'auto-edit', 'plan', 'plan'],
  ['auto', 'auto', 'auto-edit', 'auto-edit'],
  ['default', 'auto-edit', 'default', 'auto-edit'],
  ['default', 'default', 'yolo', 'default'],
  ['default', 'plan', 'yolo', 'plan'],
] satisfies Array<[ApprovalMode, ApprovalMode, ApprovalMode, ApprovalMode]>)(
  'session in %s, its agent in %s: when the session goes to %s, the agent works in %s',
  (start, own, next, expected) => {
    const session = new Config({ approvalMode: start });
    const { config: agent } = deriveApprovalModeConfig(session, own);
    const { config: nested } = deriveApprovalModeConfig(agent, agent.getApprovalMode());
    session.setApprovalMode(next);
    expect([agent.getApprovalMode(), nested.getApprovalMode()]).toEqual([expected, expected]);
    // The limit is worked out at each reading and never written into the agent, so its own mode
    // returns with the session's.
    session.setApprovalMode(start);
    expect(agent.getApprovalMode()).toBe(own);
  },
);

test('an agent that gets a new mode is held to the session as it is then', () => {
  const session = new Config();
  const { config: agent } = deriveApprovalModeConfig(session, 'plan');
  session.setApprovalMode('yolo');
  // This also notes anew that the session is in `yolo`. Measured against the `default` from the
  // agent's start, the later return to `default` would not count as stricter, and the agent would
  // stay in `yolo`.
  agent.setApprovalMode('yolo', { approvedPlanExit: true });
  expect(agent.getApprovalMode()).toBe('yolo');
  session.setApprovalMode('default');
  expect(agent.getApprovalMode()).toBe('default');
});
