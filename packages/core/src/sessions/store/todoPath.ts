import { join } from 'node:path';
import { Storage } from '../../config/storage/storage.ts';
import { assertSafePathSegment } from '../../utils/paths/safeSegment.ts';

/** Where the todo list of a session lies. */
export function getTodoFilePath(sessionId = 'default'): string {
  const name = `${sessionId}.json`;
  // Checked together with its suffix, before it becomes part of a path.
  assertSafePathSegment(name);
  return join(getTodoFolder(), name);
}

export function getTodoFolder(): string {
  return join(Storage.getRuntimeBaseDir(), 'todos');
}
