import type { Config } from '../../config/config.ts';
import {
  escapeSystemReminderTags,
  SYSTEM_REMINDER_CLOSE,
  SYSTEM_REMINDER_OPEN,
} from '../../engine/content/systemReminderTags.ts';
import { promptIdContext } from '../../runtime/asyncContexts.ts';
import { cutText } from '../../utils/text/formatters.ts';
import type { TodoItem } from './todoItem.ts';

/** Has the engine bring up the open items again while the current work goes on. */
export function refreshActiveTodoReminder(
  config: Pick<Config, 'setActiveTodoReminder'>,
  todos: readonly TodoItem[],
): void {
  // Outside a prompt there is no key to file the reminder under, so nothing happens.
  const promptId = promptIdContext.getStore();
  // With no open items the text is undefined, which takes the old reminder away.
  if (promptId) config.setActiveTodoReminder(promptId, buildActiveTodoReminder(todos));
}

/** Nothing when all is done. */
export function buildActiveTodoReminder(todos: readonly TodoItem[]): string | undefined {
  const open = todos.filter(({ status }) => status !== 'completed');
  if (open.length === 0) return undefined;
  const items = open.map(({ status, content }) => `- [${status}] ${content}`).join('\n');
  // Only the items are escaped and cut, so the closing tag stays whole, and the only one.
  return [
    SYSTEM_REMINDER_OPEN,
    'The current task still has unfinished todo items:',
    cut(escapeSystemReminderTags(items)),
    'Keep the todo list current and continue the task. Do not treat a successful intermediate tool call as task completion.',
    SYSTEM_REMINDER_CLOSE,
  ].join('\n');
}

function cut(text: string): string {
  return text.length > MAX_LENGTH ? `${cutText(text, MAX_LENGTH)}\n[truncated]` : text;
}

const MAX_LENGTH = 4_000;
