/*
 * Checks how waiting tool calls are announced to another program, how its answers reach them, and
 * what it is told once they are decided. Each test feeds successive states of the calls to follow,
 * and reads the lines that a fake output has written. The id of a request is random, so the output
 * keeps the latest one for the test to answer with.
 */
import type { ToolCall, WaitingToolCall } from '@tarn-code/core/engine/scheduler/toolCallRecords';
import { TestTool } from '@tarn-code/core/tools/base/testTools';
import { expect, test, vi } from 'vitest';
import { RemoteApprovals } from './remoteApprovals.ts';

function createOutput(isConnected = true) {
  const lines: string[] = [];
  const output = {
    isConnected,
    emitPermissionRequest: (id: string, name: string, callId: string, input: object) => {
      lines.push(`ask ${name} ${callId}`);
      shown = input;
      requestId = id;
    },
    emitControlResponse: (_: string, allowed: boolean) => void lines.push(`allowed ${allowed}`),
    emitControlError: (_: string, message: string) => void lines.push(message),
  };
  // The closures above assign these only when a request is emitted, which is after both have been
  // initialised.
  let requestId = '';
  let shown = {};
  return { output, lines, getRequestId: () => requestId, getShown: () => shown };
}

function createCall(onConfirm = vi.fn(async () => {})): WaitingToolCall {
  const tool = new TestTool('edit');
  const args = {};
  return {
    status: 'awaiting_approval',
    request: { callId: 'c', name: 'edit', args, isClientInitiated: false, prompt_id: 'p' },
    tool,
    invocation: tool.build(args),
    confirmationDetails: { type: 'info', title: '', prompt: '', onConfirm },
  };
}

const response = { callId: 'c', responseParts: [] };

// The outcome decides, not the status: an error after proceed_once still counts as allowed, while
// a cancelled call without an outcome, or one that has vanished, counts as refused.
test.each<[string, Partial<ToolCall> | undefined, boolean]>([
  ['approved, and runs', { status: 'executing', outcome: 'proceed_once' }, true],
  ['approved, and failed at once', { status: 'error', outcome: 'proceed_once', response }, true],
  ['refused', { status: 'cancelled', outcome: 'cancel', response }, false],
  ['cancelled with the turn', { status: 'cancelled', response }, false],
  ['gone', undefined, false],
])('a call that is %s', (_name, next, allowed) => {
  const { output, lines } = createOutput();
  const approvals = new RemoteApprovals(output, () => []);
  const call = createCall();
  approvals.follow([call]);
  // The same object again is no new question, so the log below holds a single 'ask'.
  approvals.follow([call]);
  // The next state is a new object without the confirmation, and is matched to the request by its
  // callId alone.
  const { confirmationDetails: _, ...rest } = call;
  approvals.follow(next ? [{ ...rest, ...next } as ToolCall] : []);
  expect(lines).toEqual(['ask edit c', `allowed ${allowed}`]);
});

test('an answer counts once, and only for a call that waits', () => {
  const { output, lines, getRequestId } = createOutput();
  const approvals = new RemoteApprovals(output, () => []);
  const onConfirm = vi.fn(async () => {});
  approvals.follow([createCall(onConfirm)]);
  approvals.answer(getRequestId(), false);
  expect(onConfirm).toHaveBeenCalledExactlyOnceWith('cancel');
  // Answering does not remove the request. It goes when the call is missing from the next state,
  // and only then is its id unknown.
  approvals.follow([]);
  approvals.answer(getRequestId(), true);
  expect(onConfirm).toHaveBeenCalledOnce();
  expect(lines.at(-1)).toMatch(/^unknown request_id/);
});

test('what is shown is what would run, and an answer to an earlier proposal allows no other one', () => {
  const { output, lines, getRequestId, getShown } = createOutput();
  const approvals = new RemoteApprovals(output, () => []);
  const onConfirm = vi.fn(async () => {});
  const call = createCall(onConfirm);
  // Same callId but a new object, which makes it another proposal: the earlier request is closed
  // as not allowed, and a second one with its own id is asked.
  const changed = (text: string) => ({ ...call, invocation: new TestTool('edit').build({ text }) });
  approvals.follow([changed('of a hook')]);
  expect(getShown()).toEqual({ text: 'of a hook' });
  const first = getRequestId();
  approvals.follow([changed('of the user')]);
  expect(getShown()).toEqual({ text: 'of the user' });
  // The late yes carries the id of the closed request, so it must not confirm the proposal that
  // waits now.
  approvals.answer(first, true);
  expect(onConfirm).not.toHaveBeenCalled();
  expect(lines).toEqual([
    'ask edit c',
    'allowed false',
    'ask edit c',
    expect.stringMatching(/^unknown request_id/),
  ]);
});

test('nobody is told while nobody listens', () => {
  const { output, lines } = createOutput(false);
  new RemoteApprovals(output, () => []).follow([createCall()]);
  expect(lines).toEqual([]);
});
