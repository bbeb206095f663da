/** What the transcript knows of the notifications that the daemon has sent. */
import type { Content } from '@tarn-code/core/engine/content/contentTypes';
import type { ChatRecord } from '@tarn-code/core/sessions/records/chatRecord';
import type { BackgroundTaskNotice } from '@tarn-code/core/sessions/records/recordKinds';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';

export const BACKGROUND_TASK_KINDS = ['agent', 'shell', 'monitor', 'workflow'] as const;
export type BackgroundTaskKind = (typeof BACKGROUND_TASK_KINDS)[number];

export interface StoredNotification {
  kind: BackgroundTaskKind;
  task: BackgroundTaskNotice;
  modelText: string;
  displayText: string;
}

/** The process has ended before the model could answer to them. A fork leaves them to its source. */
export function findUntoldNotifications(records: readonly ChatRecord[]): StoredNotification[] {
  // Gathered from all records first, so it doesn't matter where in the transcript the telling
  // stands. Forked records count here too, although their notifications are left out below.
  const told = new Set(records.flatMap(readToldTaskIds));
  return records
    .filter(({ forkedFrom }) => !forkedFrom)
    .flatMap(readNotification)
    .filter(({ task }) => !told.has(task.taskId));
}

function readToldTaskIds({ subtype, systemPayload }: ChatRecord): unknown[] {
  const taskIds = readMember(systemPayload, 'taskIds');
  return subtype === 'notification_told' && Array.isArray(taskIds) ? taskIds : [];
}

/**
 * Gives a list of one or none, so that flatMap drops records which are no notification, name no
 * task or have an unknown kind.
 */
function readNotification({ subtype, message, systemPayload }: ChatRecord): StoredNotification[] {
  const task = readMember(systemPayload, 'backgroundTask');
  const taskId = readText(task, 'taskId');
  // Looking the text up in the list also narrows its type. A kind outside the list becomes
  // undefined.
  const kind = BACKGROUND_TASK_KINDS.find(each => each === readText(task, 'kind'));
  if (subtype !== 'notification' || !kind || taskId === undefined || !isRecord(task)) return [];
  const modelText = (message?.parts ?? []).map(({ text }) => text ?? '').join('');
  const displayText = readText(systemPayload, 'displayText') ?? modelText;
  return [{ kind, task: { ...task, taskId }, modelText, displayText }];
}

/** The history without them, since they come again as news. */
export function takeOutNotifications(
  history: readonly Content[],
  notifications: readonly StoredNotification[],
): Content[] {
  // Compared by text alone: a user part goes if its whole text equals that of a notification,
  // however often it occurs.
  const texts = new Set(notifications.map(({ modelText }) => modelText));
  return history.flatMap(entry => {
    const parts = entry.parts?.filter(({ text }) => text === undefined || !texts.has(text)) ?? [];
    // Other roles and untouched entries pass as the same object. If 'a' is a notification, a user
    // entry with parts 'a' and 'b' becomes a copy with 'b', and one with only 'a' disappears.
    if (entry.role !== 'user' || parts.length === entry.parts?.length) return [entry];
    return parts.length > 0 ? [{ ...entry, parts }] : [];
  });
}
