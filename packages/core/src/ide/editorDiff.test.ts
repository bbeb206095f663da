import { expect, test, vi } from 'vitest';
import type { ToolCall } from '../engine/scheduler/toolCallRecords.ts';
import { TestTool } from '../tools/base/testTools.ts';
import type { EditConfirmationDetails } from '../tools/base/toolTypes.ts';
import { EditorDiffs } from './editorDiff.ts';
import type { DiffOutcome } from './ideClient.ts';

const tool = new TestTool('edit');
const answers: unknown[] = [];

function waiting(callId: string, details: Partial<EditConfirmationDetails> = {}): ToolCall {
  return {
    status: 'awaiting_approval',
    request: { callId, name: 'edit', args: {}, isClientInitiated: false, prompt_id: 'p' },
    tool,
    invocation: tool.build({}),
    confirmationDetails: {
      type: 'edit',
      title: '',
      fileName: 'a',
      filePath: '/a',
      fileDiff: '',
      newContent: 'new',
      onConfirm: async (...answer) => void answers.push([callId, ...answer]),
      ...details,
    },
  };
}

test('the editor shows one change of a file at a time, and no answer counts twice', async () => {
  const shown: Array<[string, (outcome: DiffOutcome) => void]> = [];
  const closed: string[] = [];
  const diffs = new EditorDiffs(() => ({
    openDiff: (_path, content) => new Promise(resolve => shown.push([content, resolve])),
    resolveDiffFromCli: async (_path, outcome) => void closed.push(outcome),
  }));
  const second = waiting('2', { newContent: 'second' });
  diffs.follow([
    waiting('1'),
    second,
    waiting('3', { filePath: '/b', skipIdeDiff: true }),
    waiting('4', { filePath: '/c', hideModify: true }),
  ]);
  const contents = () => shown.map(([content]) => content);
  await expect.poll(contents).toEqual(['new']);

  // The user has changed the proposal in the terminal.
  diffs.follow([waiting('1', { newContent: 'newer' }), second]);
  await expect.poll(contents).toEqual(['new', 'newer']);
  expect(closed).toEqual(['rejected']);
  shown[0]?.[1]({ status: 'rejected' });
  shown[1]?.[1]({ status: 'accepted', content: '' });
  await expect.poll(() => answers).toEqual([['1', 'proceed_once', { newContent: '' }]]);

  diffs.follow([second]);
  await expect.poll(contents).toEqual(['new', 'newer', 'second']);
  // The user has looked at it in another editor and left it as it was: the question is a new one.
  const again = vi.fn(async () => {});
  diffs.follow([waiting('2', { newContent: 'second', onConfirm: again })]);
  shown[2]?.[1]({ status: 'accepted', content: 'second' });
  await expect.poll(() => again.mock.calls).toEqual([['proceed_once', undefined]]);

  diffs.follow([waiting('5', { newContent: 'third' })]);
  await expect.poll(contents).toEqual(['new', 'newer', 'second', 'third']);
  shown[3]?.[1]({ status: 'undecided' });
  diffs.follow([]);
  expect(answers).toHaveLength(1);
  expect(closed).toEqual(['rejected', 'rejected']);
});
