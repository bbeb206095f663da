/**
 * Keeps the model at its open todo items. Prompts that continue one another form a chain, which
 * goes by its first prompt and has one reminder.
 */
import { keepForConfig } from '../../config/sessionState.ts';

/** The reminders of one conversation. */
interface TodoReminderState {
  reminders: Map<string, string>;
  /** Tool turns since the reminder was last given. */
  turns: Map<string, number>;
  /** From a prompt to the one by which its chain goes. */
  owners: Map<string, string>;
}

/** Each copy stays in the history, so that one in every turn would fill it. */
export const ACTIVE_TODO_REMINDER_REFRESH_TURNS = 10;

export function setActiveTodoReminder(
  config: object,
  promptId: string,
  text: string | undefined,
): void {
  const { reminders, turns } = remindersOf(config);
  const owner = getOwner(config, promptId);
  if (text) {
    reminders.set(owner, text);
    turns.set(owner, 0);
  } else {
    reminders.delete(owner);
    turns.delete(owner);
  }
}

export function takeActiveTodoReminder(
  config: object,
  promptId: string,
  force = false,
): string | undefined {
  const { reminders, turns } = remindersOf(config);
  const owner = getOwner(config, promptId);
  const reminder = reminders.get(owner);
  if (reminder === undefined) return undefined;
  const count = (turns.get(owner) ?? 0) + 1;
  const isDue = force || count >= ACTIVE_TODO_REMINDER_REFRESH_TURNS;
  turns.set(owner, isDue ? 0 : count);
  return isDue ? reminder : undefined;
}

/** Without a prompt that it continues, the new one begins with a clean table. */
export function startActiveTodoWorkChain(
  config: object,
  promptId: string,
  continuedPromptId?: string,
): void {
  const { reminders, turns, owners } = remindersOf(config);
  if (continuedPromptId === undefined) {
    for (const map of [reminders, turns, owners]) map.clear();
    owners.set(promptId, promptId);
    return;
  }
  const owner = getOwner(config, continuedPromptId);
  for (const other of [...reminders.keys()]) if (other !== owner) reminders.delete(other);
  owners.clear();
  owners.set(promptId, owner);
}

/** For turns that begin without a prompt: what else is under way stays. */
export function startAutomaticActiveTodoWorkChain(
  config: object,
  promptId: string,
  continuedPromptId?: string,
): void {
  const { reminders, owners } = remindersOf(config);
  const owner = continuedPromptId === undefined ? promptId : getOwner(config, continuedPromptId);
  owners.set(promptId, owner);
  if (owner === promptId) reminders.delete(promptId);
}

function getOwner(config: object, promptId: string): string {
  return remindersOf(config).owners.get(promptId) ?? promptId;
}

/** A subagent has a list of its own. */
const remindersOf = keepForConfig<TodoReminderState>(() => ({
  reminders: new Map(),
  turns: new Map(),
  owners: new Map(),
}));
