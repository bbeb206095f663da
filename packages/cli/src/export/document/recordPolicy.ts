import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import type { DiagnosticCounter } from './documentBudget.ts';

const CONVERSATION_TYPES: ReadonlySet<unknown> = new Set(['user', 'assistant', 'tool_result']);
/** Records of the system that a reader sees. All others only help to show these. */
const VISIBLE_SYSTEM_SUBTYPES: ReadonlySet<unknown> = new Set([
  'slash_command',
  'goal_state',
  'notification',
  'cron',
]);

/** Whether a session holds nothing but what this version can show, as one of a newer version may. */
export function applyRecordExportPolicy(
  records: readonly unknown[],
  diagnostics: DiagnosticCounter,
): boolean {
  let isComplete = true;
  for (const record of records) {
    const { type, subtype } = isRecord(record) ? record : {};
    if (CONVERSATION_TYPES.has(type)) continue;
    if (type === 'system') {
      if (VISIBLE_SYSTEM_SUBTYPES.has(subtype)) continue;
      diagnostics.add('record_internal_excluded', 'info');
      continue;
    }
    const code = isRecord(record) ? 'record_unknown_excluded' : 'record_invalid';
    diagnostics.add(code, 'error');
    isComplete = false;
  }
  return isComplete;
}
