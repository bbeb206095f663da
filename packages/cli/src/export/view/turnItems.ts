/** Puts the blocks of a document together as a reader thinks of them: prompt, work, answer, outputs. */
import type { ExportBlock, FileDiff } from '../document/documentTypes.ts';

export type MessageRole =
  'user' | 'user_shell' | 'assistant' | 'thinking' | 'tool_group' | 'plan' | 'system';

export interface ViewMessage {
  role: MessageRole;
  /** Places of its blocks in the document. */
  sourceBlockIds: number[];
  blocks: ExportBlock[];
}

export type TurnItem =
  | { type: 'message'; message: ViewMessage }
  /** Several agents that were sent off together. */
  | { type: 'parallel_agents'; message: ViewMessage }
  /** Stands for what was done before the answer came. */
  | { type: 'turn_collapse'; items: TurnItem[]; work: WorkSummary }
  /** The files that a turn has changed. */
  | { type: 'turn_outputs'; sourceBlockIds: number[]; files: ChangedFile[] };

export interface WorkSummary {
  steps: number;
  failed: number;
  /** Milliseconds. */
  duration: number;
}

export interface ChangedFile {
  path: string;
  patches: string[];
  added: number;
  removed: number;
}

/** Shorter work says more than its summary would. */
const MAX_OPEN_ROWS = 3;

export function groupTurns(blocks: readonly ExportBlock[]): TurnItem[] {
  return splitTurns(toMessages(blocks)).flatMap(showTurn);
}

/** The flag is for the search of the end of a turn's work: what is said last is the answer. */
export function isTurnWorkItem(item: TurnItem, isSaidApart: boolean): boolean {
  if (item.type === 'parallel_agents') return true;
  if (item.type !== 'message') return false;
  const { role, blocks } = item.message;
  switch (role) {
    case 'tool_group':
    case 'plan':
    case 'thinking':
      return true;
    case 'assistant':
      return !isSaidApart;
    case 'system':
      return !isSaidApart && isBackgroundNotification(blocks[0]);
    default:
      return false;
  }
}

/** Leads from a part of the page back to the document. Nothing for what has no blocks of its own. */
export function collectSourceBlockIds(item: TurnItem): string | undefined {
  const ids = getIds(item);
  return ids.length > 0 ? ids.join(',') : undefined;
}

function getIds(item: TurnItem): number[] {
  if (item.type === 'turn_collapse') return item.items.flatMap(getIds);
  return item.type === 'turn_outputs' ? item.sourceBlockIds : item.message.sourceBlockIds;
}

function isBackgroundNotification(block: ExportBlock | undefined): boolean {
  return block?.kind === 'notice' && block.source === 'background_notification';
}

function toMessages(blocks: readonly ExportBlock[]): ViewMessage[] {
  const messages: ViewMessage[] = [];
  for (const [index, block] of blocks.entries()) {
    const last = messages.at(-1);
    // A picture belongs to the prompt or to the call in front of it.
    const role = block.kind === 'image' ? toPictureRole(last) : ROLES[block.kind];
    const joins = role === 'tool_group' || block.kind === 'image';
    if (joins && last?.role === role) {
      last.blocks.push(block);
      last.sourceBlockIds.push(index);
    } else messages.push({ role, sourceBlockIds: [index], blocks: [block] });
  }
  return messages;
}

const ROLES: Readonly<Record<Exclude<ExportBlock['kind'], 'image'>, MessageRole>> = {
  user: 'user',
  shell: 'user_shell',
  assistant: 'assistant',
  thinking: 'thinking',
  tool: 'tool_group',
  permission: 'tool_group',
  plan: 'plan',
  notice: 'system',
  gap: 'system',
};

function toPictureRole(last: ViewMessage | undefined): MessageRole {
  return last?.role === 'tool_group' ? 'tool_group' : 'user';
}

/** A turn begins with what the user says, or with news that came after the answer. */
function splitTurns(messages: readonly ViewMessage[]): ViewMessage[][] {
  const turns: ViewMessage[][] = [];
  let previous: ViewMessage | undefined;
  for (const message of messages) {
    const isNews = previous?.role === 'assistant' && isBackgroundNotification(message.blocks[0]);
    const isStart = message.role === 'user' || message.role === 'user_shell' || isNews;
    if (isStart || turns.length === 0) turns.push([]);
    turns.at(-1)?.push(message);
    previous = message;
  }
  return turns;
}

function showTurn(messages: readonly ViewMessage[]): TurnItem[] {
  const items = messages.map((message): TurnItem => {
    const isTeam = message.blocks.length > 1 && message.blocks.every(isAgent);
    return { type: isTeam ? 'parallel_agents' : 'message', message };
  });
  const end = items.findLastIndex(item => isTurnWorkItem(item, true)) + 1;
  const shown: TurnItem[] = [];
  let run: TurnItem[] = [];
  const closeRun = () => {
    shown.push(...(countRows(run) > MAX_OPEN_ROWS ? [collapse(run, messages)] : run));
    run = [];
  };
  for (const item of items.slice(0, end)) {
    if (isTurnWorkItem(item, false)) run.push(item);
    else {
      closeRun();
      shown.push(item);
    }
  }
  closeRun();
  // Whoever sees the work itself sees its outputs in it.
  const isFolded = shown.some(({ type }) => type === 'turn_collapse');
  return [...shown, ...items.slice(end), ...(isFolded ? getOutputs(messages) : [])];
}

function isAgent(block: ExportBlock): boolean {
  return block.kind === 'tool' && block.input?.kind === 'subagent_delegation';
}

function countRows(items: readonly TurnItem[]): number {
  return items.reduce((count, item) => count + getIds(item).length, 0);
}

function collapse(items: TurnItem[], turn: readonly ViewMessage[]): TurnItem {
  const blocks = items.flatMap(item => ('message' in item ? item.message.blocks : []));
  const steps = blocks.filter(({ kind }) => kind === 'tool' || kind === 'permission').length;
  const failed = blocks.filter(it => it.kind === 'tool' && it.status === 'failed').length;
  const start = turn[0]?.blocks[0]?.time;
  const end = turn.at(-1)?.blocks.at(-1)?.time;
  const duration = start === undefined || end === undefined ? 0 : Math.max(0, end - start);
  return { type: 'turn_collapse', items, work: { steps, failed, duration } };
}

function getOutputs(messages: readonly ViewMessage[]): TurnItem[] {
  const files = new Map<string, ChangedFile>();
  const sourceBlockIds: number[] = [];
  for (const message of messages) {
    for (const [index, block] of message.blocks.entries()) {
      if (block.kind !== 'tool' || block.status !== 'completed' || !block.diffs?.length) continue;
      sourceBlockIds.push(message.sourceBlockIds[index] ?? 0);
      for (const diff of block.diffs) addDiff(files, diff);
    }
  }
  return files.size > 0
    ? [{ type: 'turn_outputs', sourceBlockIds, files: [...files.values()] }]
    : [];
}

function addDiff(files: Map<string, ChangedFile>, { path, patch }: FileDiff): void {
  const file = files.get(path) ?? { path, patches: [], added: 0, removed: 0 };
  file.patches.push(patch);
  file.added += patch.match(/^\+/gm)?.length ?? 0;
  file.removed += patch.match(/^-/gm)?.length ?? 0;
  files.set(path, file);
}
