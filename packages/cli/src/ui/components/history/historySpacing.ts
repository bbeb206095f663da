/** How many blank rows stand above an entry. Kinds that nobody has listed here keep their distance. */
export function getHistoryItemMarginTop(type: string): 0 | 1 {
  return FOLLOWS_CLOSELY.has(type) ? 0 : 1;
}

const FOLLOWS_CLOSELY: ReadonlySet<string> = new Set([
  'vururi_content',
  'vururi_thought_content',
  'info',
  'success',
  'warning',
  'error',
  'retry_countdown',
  'memory_saved',
  'tool_group',
  'tool_use_summary',
  'notification',
  'compression',
  'summary',
  'insight_progress',
  'btw',
  'advisor',
  'away_recap',
  'user',
  'user_prompt_submit_blocked',
  'stop_hook_loop',
  'stop_hook_system_message',
  'goal_status',
  'goal_state',
  'vision_notice',
]);
