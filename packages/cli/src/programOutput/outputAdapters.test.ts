/*
 * Drives the two JSON writers with hand-made turn events and compares what comes out with a short
 * outline of the messages. The streaming writer gets a `PassThrough` instead of standard output,
 * so its lines can be read back; the collecting writer is caught by replacing
 * `process.stdout.write` for the length of its test. The cases pin down how blocks are grouped
 * into messages, how a cut-off answer is closed in the stream but dropped from the document, how
 * subagent output is tied to its call, and when a goal is repeated.
 */
import { PassThrough } from 'node:stream';
import type { TurnEvent } from '@tarn-code/core/engine/client/turnEvents';
import type { ToolCallRequestInfo } from '@tarn-code/core/tools/base/toolTypes';
import { takeWritten } from '@tarn-code/testkit/conditions/takeWritten';
import { expect, test, vi } from 'vitest';
import { JsonOutputAdapter } from './jsonOutputAdapter.ts';
import type { CLIMessage } from './outputMessages.ts';
import { StreamJsonOutputAdapter } from './streamJsonOutputAdapter.ts';

const config = { getSessionId: () => 'session', getModel: () => 'model' };
const say = (value: string): TurnEvent => ({ type: 'content', value });
const call = (callId: string): ToolCallRequestInfo => ({
  callId,
  name: 'edit',
  args: { callId },
  isClientInitiated: false,
  prompt_id: 'p',
});

function stream(includePartialMessages = true) {
  const outputStream = new PassThrough();
  const adapter = new StreamJsonOutputAdapter(config, { includePartialMessages, outputStream });
  // Each call gives just the messages written since the call before, which is why the subagent
  // test can read twice and find nothing but the two last results the second time.
  const read = (): CLIMessage[] =>
    takeWritten(outputStream)
      .split('\n')
      .filter(Boolean)
      .map(line => JSON.parse(line));
  return { adapter, read };
}

/** The kinds of the lines, and what the messages hold. */
function outline(messages: CLIMessage[]): string[] {
  return messages.map(message => {
    if (message.type === 'stream_event') return message.event.type;
    if (message.type === 'assistant') {
      // A call is shown by its id and thinking stands in brackets, so `assistant a,b` means one
      // message with two calls.
      const texts = message.message.content.map(block => {
        if (block.type === 'tool_use') return block.id;
        return block.type === 'text' ? block.text : `(${block.thinking})`;
      });
      return `assistant ${texts.join()}`;
    }
    return message.type;
  });
}

test('one answer is announced once, and each kind of block is a message', () => {
  const { adapter, read } = stream();
  adapter.startAssistantMessage();
  adapter.processEvent({ type: 'thought', value: { subject: 'Plan', description: 'it' } });
  // The empty piece must leave no trace: the outline below has two deltas for this block, one for
  // 'Let me' and one for ' look'.
  for (const text of ['', 'Let me', ' look']) adapter.processEvent(say(text));
  adapter.processEvent({ type: 'tool_call', value: call('a') });
  adapter.processEvent({ type: 'tool_call', value: call('b') });
  adapter.processEvent(say('Then'));
  adapter.finalizeAssistantMessage();
  // Finalizing twice must do no harm, so a single `message_stop` is expected at the end.
  adapter.finalizeAssistantMessage();
  const messages = read();
  // Just the number of deltas counts: `block('Let me', ' look')` stands for one start, two deltas
  // and one stop.
  const block = (...deltas: string[]) => [
    'content_block_start',
    ...deltas.map(() => 'content_block_delta'),
    'content_block_stop',
  ];
  expect(outline(messages)).toEqual([
    'message_start',
    ...block('it'),
    'assistant (**Plan**\nit)',
    ...block('Let me', ' look'),
    'assistant Let me look',
    ...block('a'),
    ...block('b'),
    'assistant a,b',
    ...block('Then'),
    'assistant Then',
    'message_stop',
  ]);
  // The one answer gives four assistant messages, and only the one that holds the calls a and b
  // ends with `tool_use`.
  const reasons = messages.flatMap(it => (it.type === 'assistant' ? [it.message.stop_reason] : []));
  expect(reasons).toEqual([null, null, 'tool_use', null]);
});

test('an answer that begins again leaves no call without a result', () => {
  const { adapter, read } = stream();
  adapter.startAssistantMessage();
  adapter.processEvent(say('Half'));
  // With the text kept and no call discarded, the answer simply goes on, so 'Half' and ' of it'
  // end up in one message.
  adapter.restartAttempt(true, []);
  adapter.processEvent(say(' of it'));
  adapter.processEvent({ type: 'tool_call', value: call('a') });
  // Call a is already on its way to the reader, so the answer is closed with `message_stop`, a
  // `user` line carries the result for a, and a second `message_start` opens the new attempt.
  adapter.restartAttempt(false, [call('a')]);
  adapter.processEvent(say('Whole'));
  adapter.finalizeAssistantMessage();
  const shown = outline(read()).filter(kind => !kind.startsWith('content_block'));
  expect(shown).toEqual([
    'message_start',
    'assistant Half of it',
    'assistant a',
    'message_stop',
    'user',
    'message_start',
    'assistant Whole',
    'message_stop',
  ]);
});

test('the document has one result, and nothing of a discarded answer', () => {
  const write = vi.spyOn(process.stdout, 'write').mockReturnValue(true);
  const adapter = new JsonOutputAdapter(config);
  adapter.startAssistantMessage();
  adapter.processEvent(say('First'));
  // This answer was stored before the next one starts, so the restart further down must not touch
  // it.
  adapter.finalizeAssistantMessage();
  adapter.startAssistantMessage();
  adapter.processEvent(say('Wrong'));
  adapter.processEvent({ type: 'tool_call', value: call('a') });
  // Text after a call begins another message, so the restart has to remove several messages and
  // not just the last one.
  adapter.processEvent(say('Wrong again'));
  adapter.restartAttempt(false, [call('a')]);
  adapter.processEvent(say('Right'));
  adapter.finalizeAssistantMessage();
  adapter.appendSubagentText('I fail', 'a');
  adapter.emitSubagentErrorResult('lost', 2, 'a');
  adapter.emitResult({ isError: false, durationMs: 1, apiDurationMs: 1, numTurns: 2 });
  const [document] = write.mock.calls.map(([text]) => String(text));
  // Restored before the comparison, so that a failing one does not leave standard output replaced.
  write.mockRestore();
  expect(outline(JSON.parse(document ?? ''))).toEqual([
    'assistant First',
    'assistant Right',
    'assistant I fail',
    // Scripts take the first one that they find.
    'result',
  ]);
});

test('a subagent speaks under the call that started it', () => {
  const { adapter, read } = stream(false);
  adapter.startAssistantMessage();
  adapter.appendSubagentText('I read', 'parent');
  // Two calls of a subagent make two messages, while the calls a and b of the main agent in the
  // first test share one.
  for (const callId of ['x', 'y']) {
    adapter.processSubagentToolCall({ callId, name: 'read_file' }, 'parent');
  }
  adapter.emitSubagentErrorResult('lost', 2, 'parent');
  const messages = read();
  expect(outline(messages)).toEqual(['assistant I read', 'assistant x', 'assistant y', 'result']);
  expect(messages[1]).toMatchObject({ parent_tool_use_id: 'parent' });
  expect(messages[3]).not.toHaveProperty('parent_tool_use_id');

  // Programs tell by the text which of them ends the prompt, also when that has failed.
  const figures = { durationMs: 1, apiDurationMs: 1, numTurns: 1 };
  adapter.emitResult({ ...figures, isError: true, errorMessage: 'cancelled' });
  // An empty answer must still arrive as `result: ''`, because a missing `result` is the sign of a
  // subagent that failed while the prompt goes on.
  adapter.emitResult({ ...figures, isError: false, summary: '' });
  expect(messages[3]).not.toHaveProperty('result');
  expect(read()).toMatchObject([{ result: 'cancelled' }, { result: '' }]);
});

test('a goal is told again only when it has changed, also without partial messages', () => {
  const { adapter, read } = stream(false);
  // Six events give two lines: the second value is another object with the same content, and
  // `active_goal` is not written without partial messages.
  for (const value of [{ at: 1 }, { at: 1 }, { at: 2 }]) {
    adapter.processEvent({ type: 'goal_state', value });
    adapter.processEvent({ type: 'active_goal', value });
  }
  expect(outline(read())).toEqual(['goal_state', 'goal_state']);
});
