import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type {
  DaemonTranscriptBlock,
  PermissionBlock,
  ToolBlock,
} from '../../daemonClient/transcript/transcriptState.ts';

/** A prompt and all that came of it. */
export interface Turn {
  id: string;
  blocks: readonly DaemonTranscriptBlock[];
}

export type Item =
  | { kind: 'words'; id: string; block: WordsBlock }
  | CallItem
  | { kind: 'plan'; id: string; entries: readonly PlanEntry[] };

export type WordsBlock = Exclude<DaemonTranscriptBlock, ToolBlock | PermissionBlock>;

export interface CallItem {
  kind: 'call';
  id: string;
  block: ToolBlock;
  /** What the user has said to it, when there was a question. */
  verdict: Verdict | undefined;
  /** What the subagent does that this call has started. */
  inner: readonly Item[];
}

export type Verdict = 'asked' | 'allowed' | 'refused' | 'answered';

export interface PlanEntry {
  content: string;
  status: string;
}

/** What is said while the agent works belongs to the turn that runs. */
export function groupTurns(blocks: readonly DaemonTranscriptBlock[]): Turn[] {
  const starts = blocks.flatMap((block, index) =>
    index === 0 || beginsTurn(block) ? [index] : [],
  );
  return starts.map((start, index) => ({
    id: blocks[start]?.id ?? '',
    blocks: blocks.slice(start, starts[index + 1]),
  }));
}

function beginsTurn(block: DaemonTranscriptBlock): boolean {
  return block.kind === 'user' && readMember(block.meta, 'midTurn') !== true;
}

export function isSameTurn(one: Turn, other: Turn): boolean {
  return (
    one.id === other.id &&
    one.blocks.length === other.blocks.length &&
    one.blocks.every((block, index) => block === other.blocks[index])
  );
}

/** Calls of subagents lie inside of the call that has started them, answers on the line of theirs. */
export function arrangeTurn({ blocks }: Turn): Item[] {
  const verdicts = new Map(blocks.flatMap(readVerdict));
  const plan = blocks.findLast(isPlan);
  const children = groupByParent(blocks);
  const known = new Set(blocks.flatMap(block => (block.kind === 'tool' ? block.toolCallId : [])));
  let isPlanDrawn = false;

  const arrange = (block: DaemonTranscriptBlock): Item[] => {
    const { id } = block;
    if (block.kind === 'permission') return [];
    if (block.kind !== 'tool') return [{ kind: 'words', id, block }];
    if (isPlan(block)) {
      if (isPlanDrawn || !plan) return [];
      isPlanDrawn = true;
      return [{ kind: 'plan', id, entries: readPlan(plan) }];
    }
    // The list says it better than the call that has written it.
    if (block.toolName === 'todo_write' && block.status !== 'failed') return [];
    const { toolCallId } = block;
    const inner = (children.get(toolCallId) ?? []).flatMap(arrange);
    return [{ kind: 'call', id, block, verdict: verdicts.get(toolCallId), inner }];
  };
  return blocks
    .filter(({ parentToolCallId: parent }) => parent === undefined || !known.has(parent))
    .flatMap(arrange);
}

/** One turn may have a thousand calls, and is arranged anew with each word. */
function groupByParent(blocks: readonly DaemonTranscriptBlock[]) {
  const children = new Map<string, DaemonTranscriptBlock[]>();
  for (const block of blocks) {
    if (block.parentToolCallId === undefined) continue;
    const siblings = children.get(block.parentToolCallId);
    if (siblings) siblings.push(block);
    else children.set(block.parentToolCallId, [block]);
  }
  return children;
}

function readVerdict(block: DaemonTranscriptBlock): [string, Verdict][] {
  if (block.kind !== 'permission' || !block.tool?.toolCallId) return [];
  if (!block.resolved) return [[block.tool.toolCallId, 'asked']];
  const optionId = /^selected:(.*)$/s.exec(block.resolved)?.[1];
  const kind = readText(block.options.find(option => option.optionId === optionId)?.raw, 'kind');
  const isAllowed = kind?.startsWith('allow') ?? false;
  const verdict = isAllowed ? (isUserQuestion(block) ? 'answered' : 'allowed') : 'refused';
  return [[block.tool.toolCallId, verdict]];
}

/** The agent wants to know something, and not to do something. */
export function isUserQuestion({ toolCall }: PermissionBlock): boolean {
  return readText(readMember(toolCall, '_meta'), 'tarnInteractionKind') === 'user_question';
}

/** Those that nobody has answered yet, the first one first. */
export function findOpenQuestions(blocks: readonly DaemonTranscriptBlock[]): PermissionBlock[] {
  return blocks.filter(
    block => block.kind === 'permission' && !block.resolved,
  ) as PermissionBlock[];
}

function isPlan(block: DaemonTranscriptBlock): boolean {
  return block.kind === 'tool' && block.toolKind === 'updated_plan';
}

function readPlan(plan: DaemonTranscriptBlock): PlanEntry[] {
  const entries = plan.kind === 'tool' ? readMember(plan.rawOutput, 'entries') : undefined;
  if (!Array.isArray(entries)) return [];
  return entries.filter(isRecord).map(entry => ({
    content: readText(entry, 'content') ?? '',
    status: readText(entry, 'status') ?? 'pending',
  }));
}
