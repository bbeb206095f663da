import { join } from 'node:path';
import { expect, test } from 'vitest';
import { ApprovalMode } from '../../config/approvalMode.ts';
import { Config } from '../../config/config.ts';
import { TestTool, useTestTools } from '../../tools/base/testTools.ts';
import type { ToolCall } from '../scheduler/toolCallRecords.ts';
import { sharedGoalPermit } from './callResults.ts';
import { approveWaitingCalls } from './waitingCalls.ts';

test.each([
  [ApprovalMode.AUTO_EDIT, ['edit']],
  [ApprovalMode.YOLO, ['edit', 'write_file', 'run_shell_command']],
  [ApprovalMode.PLAN, []],
])('a change to %s answers what it allows', async (mode, expected) => {
  const approved: string[] = [];
  const config = new Config({ interactive: true, approvalMode: mode });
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
        type: 'info',
        title: '',
        prompt: '',
        hideAlwaysAllow,
        onConfirm: async outcome => {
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
  await approveWaitingCalls(calls, mode, config);
  expect(approved).toEqual(expected);
});

test('a batch works for one goal or for none', () => {
  const goal = { goalId: 'g', turnId: 't' };
  expect(sharedGoalPermit([undefined, undefined])).toBeUndefined();
  expect(sharedGoalPermit([goal, { ...goal }])).toEqual(goal);
  expect(() => sharedGoalPermit([undefined, goal, undefined])).toThrow('mixed Goal contexts');
});
