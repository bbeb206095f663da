// A session can be forked after a completed turn: the model has answered and waits for no tool.
import { readMember } from '../../utils/json/members.ts';
import { isFilledText } from '../../utils/text/isFilledText.ts';
import type { ChatRecord } from '../records/chatRecord.ts';
import { type BranchCheckpoint, opensTurn } from '../records/recordKinds.ts';

/** A tool call, or the answer to one. Some providers name no id, old transcripts no name. */
export interface ToolCallReference {
  id?: string;
  name?: string;
}

/** What the search for branch points needs of a record. */
export interface BranchStep {
  uuid: string;
  parentUuid: string | null;
  opensTurn: boolean;
  calls: readonly ToolCallReference[];
  responses: readonly ToolCallReference[];
  /** An answer that a reader can see and that asks for no tool. */
  isAnswer: boolean;
}

export type BranchPoint = Omit<BranchCheckpoint, 'v'>;

export function toBranchStep(record: ChatRecord): BranchStep {
  const parts = record.message?.parts ?? [];
  const calls =
    record.type === 'assistant' ? parts.flatMap(it => toReference(it.functionCall) ?? []) : [];
  return {
    uuid: record.uuid,
    parentUuid: record.parentUuid,
    opensTurn: opensTurn(record),
    calls: calls.length > 0 ? calls : NONE,
    responses: functionResponses(record),
    isAnswer:
      record.type === 'assistant' &&
      !record.subtype &&
      calls.length === 0 &&
      parts.some(part => !part.thought && part.text?.trim()),
  };
}

/** The answers to tool calls in a record, in their order. */
export function functionResponses(
  record: Pick<ChatRecord, 'message'>,
): readonly ToolCallReference[] {
  const parts = record.message?.parts ?? [];
  const responses = parts.flatMap(it => toReference(it.functionResponse) ?? []);
  return responses.length > 0 ? responses : NONE;
}

/** Removes the call that a response answers. A name alone counts only when it fits one call. */
export function closeToolCall(open: ToolCallReference[], response: ToolCallReference): boolean {
  const { id, name } = response;
  let index = id ? open.findIndex(call => call.id === id) : -1;
  if (index < 0 && name) {
    const matches = open.filter(call => call.name === name && !(id && call.id));
    if (matches.length === 1) index = open.indexOf(matches[0]!);
  }
  if (index < 0) return false;
  open.splice(index, 1);
  return true;
}

/** The last completed turn in a piece of the conversation. */
export function findCompletedTurn(
  steps: readonly BranchStep[],
  startExclusiveRecordUuid: string | null,
  pendingCallsAtStart: readonly ToolCallReference[] = [],
): BranchPoint | undefined {
  const open = [...pendingCallsAtStart];
  let start = startExclusiveRecordUuid;
  let found: BranchPoint | undefined;
  for (const step of steps) {
    if (step.opensTurn) start = step.parentUuid;
    followToolCalls(open, step);
    if (step.isAnswer && open.length === 0) {
      found = { startExclusiveRecordUuid: start, assistantRecordUuid: step.uuid };
    }
  }
  return found;
}

export function parseBranchCheckpointPayload(payload: unknown): BranchCheckpoint | undefined {
  const start = readMember(payload, 'startExclusiveRecordUuid');
  const answer = readMember(payload, 'assistantRecordUuid');
  if (readMember(payload, 'v') !== 1 || !isFilledText(answer)) return undefined;
  if (start !== null && !isFilledText(start)) return undefined;
  return { v: 1, startExclusiveRecordUuid: start, assistantRecordUuid: answer };
}

/** Keeps the list of calls that wait for their result up to date. */
function followToolCalls(open: ToolCallReference[], step: BranchStep): void {
  // What an interrupted turn left open is answered when the conversation goes on.
  if (step.opensTurn) open.length = 0;
  for (const response of step.responses) closeToolCall(open, response);
  open.push(...step.calls);
}

const NONE: readonly ToolCallReference[] = [];

function toReference(call: ToolCallReference | undefined): ToolCallReference | undefined {
  if (!call) return undefined;
  const { id, name } = call;
  return { ...(isFilledText(id) && { id }), ...(isFilledText(name) && { name }) };
}
