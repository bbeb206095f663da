import { SessionForkError } from '@tarn-code/core/sessions/lifecycle/sessionFork';
import { SessionIdCaseConflictError } from '@tarn-code/core/sessions/store/sessionErrors';
import { SessionService } from '@tarn-code/core/sessions/store/sessionService';
import { CHAT_SOURCE_TYPE } from '@tarn-code/core/sessions/worksForChat';
import { runInRuntimeFolder } from '../../config/runtimeFolder.ts';
import { loadSettings } from '../../config/settings/settingsLoader.ts';

/**
 * A session of a chat that another program has open, as far as its turns are complete. Nothing when none is: then
 * there is no talk with which the chat could go on.
 */
export async function copySession(
  sessionId: string,
  cwd: string,
  channelName: string,
): Promise<string | undefined> {
  const source = { sourceType: CHAT_SOURCE_TYPE, sourceId: channelName };
  try {
    const copy = await runInRuntimeFolder(loadSettings(cwd).merged, cwd, () =>
      new SessionService(cwd).forkSession(sessionId, source),
    );
    return copy.sessionId;
  } catch (error) {
    const hasNone =
      error instanceof SessionForkError || error instanceof SessionIdCaseConflictError;
    if (hasNone) return undefined;
    throw error;
  }
}
