/*
 * Checks a message queue after its end, the counting of holders that keep permission rules set
 * aside, and the warning about an unsupported display. Each test builds its own objects, so they
 * share no state and may run in any order.
 */
import { expect, test } from 'vitest';
import { ApprovalMode } from '../../config/approvalMode.ts';
import { Config } from '../../config/config.ts';
import { PermissionManager } from '../../permissions/permissionManager.ts';
import { AsyncMessageQueue } from './asyncMessageQueue.ts';
import { AutoApprovalOverride } from './autoApprovalOverride.ts';
import { detectBackend } from './inProcessBackend.ts';

test('what comes after the end of a queue is dropped, and what waits is still served', () => {
  const queue = new AsyncMessageQueue<string>();
  expect(queue.enqueue('a')).toBe(true);
  queue.drain();
  expect(queue.enqueue('b')).toBe(false);
  expect([queue.size, queue.dequeue(), queue.dequeue()]).toEqual([1, 'a', null]);
});

test('dangerous rules come back when the last agent has let go of them', () => {
  const config = new Config({ permissionsAllow: ['Bash(python *)'] });
  const manager = new PermissionManager(config);
  config.permissionManager = manager;
  const isSetAside = () => manager.getSetAsideRules().length > 0;
  const override = new AutoApprovalOverride(config);
  expect([override.acquire(), override.acquire(), isSetAside()]).toEqual([true, true, true]);
  override.giveBack();
  expect(isSetAside()).toBe(true);
  override.giveBack();
  // One return more than there were holders: it must change nothing, so the count may not fall
  // below zero.
  override.giveBack();
  expect(isSetAside()).toBe(false);
  // A session that is in AUTO mode from the start gets false, unlike the default one above.
  const auto = new Config({ approvalMode: ApprovalMode.AUTO });
  expect(new AutoApprovalOverride(auto).acquire()).toBe(false);
});

test('agents run in this process whatever display is wanted', () => {
  const { warning } = detectBackend('panes', new Config());
  expect(warning).toBe(
    'Display mode "panes" is not currently supported. Using in-process mode instead.',
  );
});
