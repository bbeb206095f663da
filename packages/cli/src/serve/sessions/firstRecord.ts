import { existsSync } from 'node:fs';
import { delay } from '@tarn-code/core/utils/async/skippableDelay';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';
import { storedSessions } from './storedSessions.ts';

/**
 * A session is there after a crash as soon as its agent has written something down. Until then its first prompt
 * is not safe, and its client has to keep it. `end` is that of the turn: some commands leave nothing to write.
 */
export async function waitForFirstRecord(
  runtime: WorkspaceRuntime,
  sessionId: string,
  end: AbortSignal,
): Promise<void> {
  const path = storedSessions(runtime).getSessionTranscriptPath(sessionId);
  const limit = AbortSignal.any([end, AbortSignal.timeout(LONGEST_WAIT_MS)]);
  while (!existsSync(path) && !limit.aborted) await delay(LOOK_MS, limit).promise.catch(() => {});
}

const LOOK_MS = 5;
/** A hook of the user may look at the prompt for long. */
const LONGEST_WAIT_MS = 1_000;
