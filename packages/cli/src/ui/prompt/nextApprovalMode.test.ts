/*
 * Presses the mode key against a real `Config`, handing each returned walk to the next press, as a
 * walk goes on only that way.
 */
import { Config } from '@tarn-code/core/config/config';
import { expect, test } from 'vitest';
import { type ModeWalk, switchToNextApprovalMode } from './nextApprovalMode.ts';

test('a plan is carried out in the mode before the walk to plan mode, not in the last one passed', () => {
  const config = new Config({ approvalMode: 'default', readFolderTrust: () => true });
  let walk: ModeWalk | undefined;
  const press = (times: number, promptId?: number) => {
    for (let i = 0; i < times; i++) {
      ({ walk } = switchToNextApprovalMode(config, walk, promptId));
    }
    return [config.getApprovalMode(), config.getPlanExecutionMode()];
  };

  // Past auto-edit, auto and yolo to plan; the walk began in default.
  expect(press(4)).toEqual(['plan', 'default']);
  expect(press(5), 'once around').toEqual(['plan', 'default']);
  expect(press(2)).toEqual(['auto-edit', undefined]);
  // Prompt 7 ends the old walk, so the new one starts from auto-edit.
  expect(press(3, 7), 'a prompt was sent meanwhile').toEqual(['plan', 'auto-edit']);
  config.setApprovalMode('yolo');
  expect(press(1, 7), 'chosen by name').toEqual(['plan', 'yolo']);
});

test('without trust only the harmless modes are reached', () => {
  const config = new Config({ approvalMode: 'default', readFolderTrust: () => false });
  const { walk, refusal } = switchToNextApprovalMode(config);
  // One press skips the three refused modes in between; the first refusal is the one kept.
  expect([walk.reached, config.getPlanExecutionMode()]).toEqual(['plan', 'default']);
  expect(refusal).toContain('untrusted folder');
});
