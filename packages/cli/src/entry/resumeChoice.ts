import { getCachedGitBranch } from '@tarn-code/core/git/repository';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { listSessions } from '@tarn-code/core/sessions/store/sessionList';
import { SessionService } from '@tarn-code/core/sessions/store/sessionService';
import { applyRuntimeFolder } from '../config/runtimeFolder.ts';
import type { Settings } from '../config/settingsSchema/settingsSchema.ts';
import { pickSession } from '../ui/dialogs/sessions/pickSession.tsx';
import { prepareTheme } from '../ui/themes/prepareTheme.ts';

/** Lets the user pick the session that `--resume` without an id goes on with. */
export async function pickResumedSession(settings: Settings): Promise<string | undefined> {
  const cwd = process.cwd();
  applyRuntimeFolder(settings, cwd);
  await prepareTheme(settings);
  const service = new SessionService(cwd);
  const store = { storage: service.storage, warn: (message: string) => logger.warn(message) };
  return pickSession(
    {
      listSessions: options => listSessions(store, options),
      loadSession: sessionId => service.loadSession(sessionId),
    },
    getCachedGitBranch(cwd),
  );
}

const logger = createDebugLogger('SESSION_PICKER');
