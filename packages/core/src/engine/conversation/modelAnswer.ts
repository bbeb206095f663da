/*
 * Folds the event stream of one answer into how it ended and which tool calls to run. Calls gather
 * as they arrive and are dropped when the answer starts anew or ends for a reason other than
 * `tool_calls`. Each event is also passed on, after the state has taken it in.
 */
import type { ToolCallRequestInfo } from '../../tools/base/toolTypes.ts';
import type { TurnEndEvent, TurnEvent, TurnLimit } from '../client/turnEvents.ts';
import type { ConversationEnd } from './conversation.ts';

/** How one answer has ended, with the calls that it wants to have run. */
export interface ModelAnswer {
  end: ConversationEnd;
  calls: ToolCallRequestInfo[];
}

/** Hears one answer to its end. What it wants to have run counts only if it ends as it should. */
export async function hearAnswer(
  events: AsyncIterable<TurnEvent>,
  tell: (event: TurnEvent) => void,
): Promise<ModelAnswer> {
  let calls: ToolCallRequestInfo[] = [];
  // Stands when a turn ends by `limit` with no `limit_reached` before it.
  let limit: TurnLimit = 'max_session_turns';
  // Remains the result if the stream stops without a `turn_end`.
  let end: ConversationEnd = { reason: 'cancelled' };
  for await (const event of events) {
    if (event.type === 'tool_call') calls.push(event.value);
    else if (event.type === 'limit_reached') limit = event.value;
    else if (event.type === 'turn_end') {
      end = describeEnd(event, limit);
      if (event.reason !== 'tool_calls') calls = [];
    } else if (isNewAnswer(event)) calls = [];
    tell(event);
  }
  return { end, calls };
}

function isNewAnswer(event: TurnEvent): boolean {
  // A retry that continues keeps the calls heard so far; one that starts over would otherwise run
  // them twice.
  return event.type === 'model_fallback' || (event.type === 'retry' && !event.isContinuation);
}

function describeEnd(
  { reason, message, isStoppedByHooks, isCut }: TurnEndEvent,
  limit: TurnLimit,
): ConversationEnd {
  const said = message === undefined ? {} : { message };
  switch (reason) {
    case 'answered':
    case 'tool_calls':
      return {
        reason: 'finished',
        ...said,
        ...(isStoppedByHooks && { isStoppedByHooks }),
        ...(isCut && { isCut }),
      };
    case 'blocked':
      return { reason, message: message ?? '' };
    case 'limit':
      return { reason, limit, ...said };
    case 'cancelled':
      return { reason };
    default:
      return { reason, ...said };
  }
}
