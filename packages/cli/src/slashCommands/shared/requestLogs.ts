/** Finds the recorded requests of a session. Their names sort by time. */
import { opendir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { readMember } from '@tarn-code/core/utils/json/members';

export async function findLatestOpenAILogForSession(
  folder: string,
  sessionId: string,
): Promise<string | undefined> {
  const isLog = (name: string) => name.startsWith('openai-') && name.endsWith('.json');
  for (const file of await listLogFiles(folder, isLog)) {
    try {
      const text = await readFile(file, 'utf8');
      // Each holds a whole conversation, and parsing all of them would keep the screen waiting.
      if (!text.includes(sessionId)) continue;
      const record: unknown = JSON.parse(text);
      if (readMember(readMember(record, 'context'), 'sessionId') === sessionId) return file;
    } catch (error) {
      if (error instanceof SyntaxError || hasErrorCode(error, 'ENOENT')) continue;
      debugLogger.warn('Error reading OpenAI log file', file, error);
    }
  }
  return undefined;
}

/** The newest ones, newest first. A folder can hold more than anybody wants to sort. */
export async function listLogFiles(
  folder: string,
  isWanted: (name: string) => boolean,
): Promise<string[]> {
  const kept: string[] = [];
  try {
    for await (const entry of await opendir(folder)) {
      if (!entry.isFile() || !isWanted(entry.name)) continue;
      const path = join(folder, entry.name);
      const place = kept.findIndex(other => path > other);
      if (place >= 0) kept.splice(place, 0, path);
      else if (kept.length < SCAN_LIMIT) kept.push(path);
      if (kept.length > SCAN_LIMIT) kept.pop();
    }
    return kept;
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT')) {
      debugLogger.warn('Unable to list OpenAI log directory', folder, error);
    }
    return [];
  }
}

const SCAN_LIMIT = 200;
const debugLogger = createDebugLogger('REQUEST_LOGS');
