/*
 * Checks the helpers that describe tool calls and settle their questions, mostly with tables of
 * input and expected result. Only the approval test needs a `Config` and registered tools; its
 * fake confirmations write down what was approved, while the others compare return values.
 */
import { join } from 'node:path';
import { ApprovalMode } from '@tarn-code/core/config/approvalMode';
import { Config } from '@tarn-code/core/config/config';
import type { ToolCall } from '@tarn-code/core/engine/scheduler/toolCallRecords';
import { TestTool, useTestTools } from '@tarn-code/core/tools/base/testTools';
import { expect, test } from 'vitest';
import { isDescriptionRepeatedInPrompt } from '../../components/messages/repeatedDescription.ts';
import { elapsedLabel } from '../../components/messages/workStatus.ts';
import { buildSpeculativeToolDisplays } from './speculativeToolDisplays.ts';
import { approveWaitingCalls, sharedGoalPermit } from './toolDisplay.ts';

test.each([
  [ApprovalMode.AUTO_EDIT, ['edit']],
  [ApprovalMode.YOLO, ['edit', 'write_file', 'run_shell_command']],
  [ApprovalMode.PLAN, []],
])('a change to %s answers what it allows', async (mode, expected) => {
  const approved: string[] = [];
  const config = new Config({ interactive: true, approvalMode: mode });
  // A `file` makes the tool an edit inside the target directory; without one it is an `execute`
  // tool with no arguments.
  const wait = (name: string, file?: string, hideAlwaysAllow = false): ToolCall => {
    const tool = new TestTool(name, { permission: 'ask', kind: file ? 'edit' : 'execute' });
    config.getToolRegistry()?.registerTool(tool);
    const args = file ? { file_path: join(config.getTargetDir(), file) } : {};
    return {
      status: 'awaiting_approval',
      request: { callId: name, name, args, isClientInitiated: false, prompt_id: '' },
      tool,
      invocation: tool.build(args),
      confirmationDetails: {
        ...{ type: 'info', title: '', prompt: '', hideAlwaysAllow },
        onConfirm: async outcome => {
          // Placed first in `calls`: should this failure stop the others, `edit` would be missing
          // from the approved names.
          if (name === 'notebook_edit') throw new Error('It fails.');
          approved.push(outcome === 'proceed_once' ? name : outcome);
        },
      },
    };
  };
  useTestTools(config, {});
  const calls = [
    wait('notebook_edit', 'a.ipynb'),
    wait('edit', 'a.ts'),
    // It would change what `git` runs.
    wait('write_file', '.git/hooks/pre-commit'),
    wait('run_shell_command'),
    wait('always_asks', undefined, true),
  ];
  // `always_asks` differs from the shell call in `hideAlwaysAllow`, and even YOLO leaves it
  // waiting.
  await approveWaitingCalls(calls, mode, config);
  expect(approved).toEqual(expected);
});

test('a batch works for one goal or for none', () => {
  const goal = { goalId: 'g', turnId: 't' };
  expect(sharedGoalPermit([undefined, undefined])).toBeUndefined();
  // The copy shows that goals are compared by content, not by identity.
  expect(sharedGoalPermit([goal, { ...goal }])).toEqual(goal);
  expect(() => sharedGoalPermit([undefined, goal, undefined])).toThrow('mixed Goal contexts');
});

test('calls that ran ahead are described like others', () => {
  const path = '/'.padEnd(100, 'x');
  // The last call has neither name nor result and still gets a row. Only the value is cut to 80
  // characters, not the `file_path: ` before it.
  const calls = [{ name: 'read_file', args: { file_path: path } }, { name: 'list' }, {}];
  const results = [{ response: { output: 'text' } }, { response: { error: 'No.' } }, undefined];
  expect(buildSpeculativeToolDisplays(calls, results)).toMatchObject([
    {
      callId: 'spec-read_file-0',
      description: `file_path: ${path.slice(0, 80)}`,
      ...{ status: 'Success', resultDisplay: 'text' },
    },
    { callId: 'spec-list-1', description: 'list', status: 'Error', resultDisplay: 'No.' },
    { name: 'unknown', resultDisplay: '' },
  ]);
});

// Each string value must stand in the prompt with its quotes, in any order; numbers, arrays, plain
// text and an empty object do not count.
test.each([
  ['{}', '', false],
  ['{"a":"x"}', '"x"', true],
  ['{"a":"x","b":"y"}', '"y"\nrest\n"x"', true],
  ['{"a":1}', '1', false],
  ['{"a":"x"}', 'x', false],
  ['["x"]', '"x"', false],
  ['plain', '"plain"', false],
])('%s only repeats %j: %s', (description, prompt, expected) => {
  expect(isDescriptionRepeatedInPrompt(description, prompt)).toBe(expected);
});

// Now is 2999: from 1000 that is 1999 ms, rounded down to `1s`, and a start in the future gives
// `0s`. An `endTime` replaces now.
test.each([
  [{ startTime: 1000 }, '1s'],
  [{ startTime: 5000 }, '0s'],
  [{ startTime: 0, endTime: 61_500 }, '1m 1s'],
  [{ fallbackElapsedMs: 3_600_000 }, '1h'],
  [{}, ''],
])('%o took %s', (row, label) => {
  expect(elapsedLabel({ status: 'running', ...row }, 2999)).toBe(label);
});
