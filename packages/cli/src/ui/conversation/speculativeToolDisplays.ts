/** The rows of calls that ran ahead of the user's approval, and were accepted afterwards. */
import { joinAnswerText } from '@tarn-code/core/engine/chat/answerParts';
import type { FunctionCall, FunctionResponse } from '@tarn-code/core/engine/content/contentTypes';
import type { TakenOverWork, WorkAhead } from '@tarn-code/core/engine/conversation/workAhead';
import { cutText } from '@tarn-code/core/utils/text/formatters';
import { describeArguments, toText } from '../history/describeArguments.ts';
import type { ToolCallDisplay, ToolDisplayStatus } from '../history/historyItem.ts';
import { mapToDisplay } from './toolDisplay.ts';
import type { TurnScreen } from './turnScreen.ts';

/** What was done ahead stands on the screen as if it had just been done. */
export function showWhenTakenOver(
  workAhead: WorkAhead,
  screen: Pick<TurnScreen, 'addItem' | 'commitPending'>,
): WorkAhead {
  // Everything but takeOver is passed through from the given object.
  return {
    ...workAhead,
    async takeOver(promptId, signal) {
      // The work is put on the screen before the caller gets it. Without any work the screen is
      // left alone.
      const work = await workAhead.takeOver(promptId, signal);
      if (work) show(work, screen);
      return work;
    },
  };
}

function show(
  { messages, calls: finished }: TakenOverWork,
  screen: Pick<TurnScreen, 'addItem' | 'commitPending'>,
): void {
  // Calls and their responses sit in different parts, so the responses are first collected from
  // all messages by call id.
  const results = new Map(
    messages
      .flatMap(({ parts = [] }) => parts)
      .flatMap(({ functionResponse }) =>
        functionResponse ? [[functionResponse.id, functionResponse]] : [],
      ),
  );
  // The prompt comes first.
  screen.commitPending();
  for (const { role, parts = [] } of messages) {
    if (role !== 'model') continue;
    const text = joinAnswerText(parts).trim();
    if (text) screen.addItem({ type: 'vururi', text });
    const calls = parts.flatMap(({ functionCall }) => functionCall ?? []);
    // A call without a response keeps its place as undefined. Dropping it would shift later
    // answers to the wrong calls.
    const answers = calls.map(({ id }) => results.get(id));
    const tools = buildSpeculativeToolDisplays(calls, answers).map((tool, index) => {
      // The full record of a finished call wins. The row built from the bare call and response is
      // only the fallback when there is no record for its id.
      const call = finished.get(calls[index]?.id ?? '');
      // As any other call: the user has not seen yet what has become of his files.
      return (call && mapToDisplay([call]).tools[0]) ?? tool;
    });
    if (tools.length > 0) screen.addItem({ type: 'tool_group', tools });
  }
}

/** Calls and responses belong together by their places. */
export function buildSpeculativeToolDisplays(
  toolCalls: readonly FunctionCall[],
  toolResults: ReadonlyArray<Pick<FunctionResponse, 'response'> | undefined>,
): ToolCallDisplay[] {
  // The index picks the response and also ends the call id, so two calls of read_file become
  // spec-read_file-0 and spec-read_file-1.
  return toolCalls.map(({ name = 'unknown', args = {} }, index) => {
    const { text, status } = getSpeculativeToolResult(toolResults[index]?.response);
    return {
      callId: `spec-${name}-${index}`,
      name,
      description: describeArguments(args) || name,
      status,
      resultDisplay: cutText(text, MAX_RESULT_LENGTH),
      args,
    };
  });
}

const MAX_RESULT_LENGTH = 500;

/**
 * Reads a bare response without a call record. The mere presence of an error field makes it an
 * error, whatever its value. { output: 'text' } gives "text" and Success, { error: 'No.' } gives
 * "No." and Error, and an object with neither is shown whole.
 */
export function getSpeculativeToolResult(response: unknown): {
  text: string;
  status: ToolDisplayStatus;
} {
  // A missing response also ends here and counts as success.
  if (typeof response !== 'object' || response === null) {
    return { text: toText(response), status: 'Success' };
  }
  const isError = Object.hasOwn(response, 'error');
  const { error, output }: { error?: unknown; output?: unknown } = response;
  return {
    text: toText((isError ? error : output) ?? response),
    status: isError ? 'Error' : 'Success',
  };
}
