export interface TaskNotification {
  taskId: string;
  /** The call that started the work. */
  toolUseId?: string;
  kind: string;
  status: string;
  /** Further elements, in this order. Those without a value are left out. */
  details?: Readonly<Record<string, string | number | undefined>>;
  summary: string;
  result?: string;
}

/** What the model reads about work that goes on beside the conversation. */
export function buildTaskNotification(notification: TaskNotification): string {
  const { taskId, toolUseId, kind, status, details, summary, result } = notification;
  const elements = {
    'task-id': taskId,
    'tool-use-id': toolUseId,
    kind,
    status,
    ...details,
    summary,
    result,
  };
  return [
    '<task-notification>',
    ...Object.entries(elements)
      .filter(([, value]) => value !== undefined)
      .map(([name, value]) => `<${name}>${hideTags(String(value))}</${name}>`),
    '</task-notification>',
  ].join('\n');
}

/** Nothing else is changed: a command such as `a && b` stays what it was. */
function hideTags(text: string): string {
  return text.replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}
