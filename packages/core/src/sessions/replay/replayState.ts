/** What showing a session again has to remember from one record, and one page, to the next. */
import type { UsageMetadata } from '../../engine/contentGenerator/contentGenerator.ts';
import {
  type GoalSnapshot,
  type GoalStateCause,
  isGoalStateCause,
  parseGoalSnapshotV2,
} from '../../goals/goalState.ts';
import { isRecord } from '../../utils/json/isRecord.ts';

export interface PendingToolCall {
  /** As the client knows it. */
  callId: string;
  /** As it was recorded. */
  rawCallId?: string;
  toolName: string;
  /** The record that asked for the call. */
  sourceRecordId: string;
  sourceTimestamp?: string;
}

export interface CumulativeUsage {
  inputTokens: number;
  outputTokens: number;
  totalTokens: number;
  thoughtTokens: number;
  cachedReadTokens: number;
}

export interface ReplaySnapshot {
  v: 1;
  pendingToolCalls: PendingToolCall[];
  cumulativeUsage: CumulativeUsage;
  goalState?: GoalSnapshot;
  goalCause?: GoalStateCause;
  /** Some providers use the same ids in each answer; no two cards may share one. */
  usedToolCallIds?: string[];
}

const USAGE_SOURCES = {
  inputTokens: 'promptTokenCount',
  outputTokens: 'candidatesTokenCount',
  totalTokens: 'totalTokenCount',
  thoughtTokens: 'thoughtsTokenCount',
  cachedReadTokens: 'cachedContentTokenCount',
} as const satisfies Record<keyof CumulativeUsage, keyof UsageMetadata>;
const USAGE_NAMES = Object.keys(USAGE_SOURCES) as Array<keyof CumulativeUsage>;

export function createUsage(): CumulativeUsage {
  return readUsage({});
}

function readUsage(counts: Record<string, unknown>): CumulativeUsage {
  return Object.fromEntries(
    USAGE_NAMES.map(name => [name, readCount(counts[name])]),
  ) as unknown as CumulativeUsage;
}

export function addToUsage(total: CumulativeUsage, usage: UsageMetadata): void {
  for (const name of USAGE_NAMES) total[name] += readCount(usage[USAGE_SOURCES[name]]);
}

function readCount(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) ? value : 0;
}

/** What a subagent has spent, as its result tells it. */
export function usageFromTaskExecution(display: unknown): UsageMetadata {
  const summary = isRecord(display) ? display['executionSummary'] : undefined;
  if (!isRecord(summary)) return {};
  const names = { ...USAGE_SOURCES, cachedTokens: USAGE_SOURCES.cachedReadTokens };
  return Object.fromEntries(
    Object.entries(names).flatMap(([name, target]) =>
      Number.isFinite(summary[name]) ? [[target, summary[name]]] : [],
    ),
  );
}

/** Takes what it understands: a page must not be lost for one odd member. */
export function parseInitialState(value: unknown): ReplaySnapshot {
  const { pendingToolCalls, cumulativeUsage, goalState, goalCause, usedToolCallIds } =
    isRecord(value) && value['v'] === 1 ? value : {};
  const snapshot = parseGoalSnapshotV2(goalState);
  return {
    v: 1,
    pendingToolCalls: toList(pendingToolCalls)
      .filter(isPendingCall)
      .map(call => ({ ...call })),
    cumulativeUsage: readUsage(isRecord(cumulativeUsage) ? cumulativeUsage : {}),
    ...(snapshot && { goalState: snapshot }),
    ...(isGoalStateCause(goalCause) && { goalCause }),
    usedToolCallIds: toList(usedToolCallIds).filter(id => typeof id === 'string'),
  };
}

function toList(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

function isPendingCall(value: unknown): value is PendingToolCall {
  const names = ['callId', 'toolName', 'sourceRecordId'];
  return isRecord(value) && names.every(name => typeof value[name] === 'string');
}
