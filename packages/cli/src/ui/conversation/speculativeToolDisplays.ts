/** The rows of calls that ran ahead of the user's approval, and were accepted afterwards. */
import type { FunctionCall, FunctionResponse } from '@tarn-code/core/engine/content/contentTypes';
import { cutText } from '@tarn-code/core/utils/text/formatters';
import { describeArguments, toText } from '../history/describeArguments.ts';
import type { ToolCallDisplay, ToolDisplayStatus } from '../history/historyItem.ts';

/** Calls and responses belong together by their places. */
export function buildSpeculativeToolDisplays(
  toolCalls: readonly FunctionCall[],
  toolResults: ReadonlyArray<Pick<FunctionResponse, 'response'> | undefined>,
): ToolCallDisplay[] {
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

export function getSpeculativeToolResult(response: unknown): {
  text: string;
  status: ToolDisplayStatus;
} {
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
