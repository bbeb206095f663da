/*
 * Describes the token estimates for a context window and checks unknown values against that shape,
 * so that code past the check can calculate with them.
 */
import { isRecord } from '../../utils/json/isRecord.ts';

/** Estimates of how a request fills a model's context window. The names are those of the traces. */
export interface ContextUsageSnapshot {
  version: 1;
  window_size_tokens: number;
  breakdown: ContextUsageBreakdown;
  compaction_reserve_tokens: number;
  estimated: true;
}

export interface ContextUsageBreakdown {
  system_prompt_tokens: number;
  builtin_tools_tokens: number;
  mcp_tools_tokens: number;
  memory_files_tokens: number;
  skills_tokens: number;
  messages_tokens: number;
}

export function isValidContextUsage(value: unknown): value is ContextUsageSnapshot {
  if (!isRecord(value) || !isRecord(value['breakdown'])) return false;
  const { breakdown } = value;
  // All eight numbers have to pass: the window, the reserve and six parts. A missing part reads as
  // `undefined` and fails. Whether the parts fit into the window is not checked.
  const counts = [
    value['window_size_tokens'],
    value['compaction_reserve_tokens'],
    ...BREAKDOWN_KEYS.map(key => breakdown[key]),
  ];
  return value['version'] === 1 && value['estimated'] === true && counts.every(isCount);
}

const BREAKDOWN_KEYS = [
  'system_prompt_tokens',
  'builtin_tools_tokens',
  'mcp_tools_tokens',
  'memory_files_tokens',
  'skills_tokens',
  'messages_tokens',
] as const satisfies ReadonlyArray<keyof ContextUsageBreakdown>;

function isCount(value: unknown): boolean {
  // Zero passes; fractions, NaN, negative numbers and numeric strings do not.
  return Number.isSafeInteger(value) && Number(value) >= 0;
}
