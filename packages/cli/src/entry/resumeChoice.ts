import { getCachedGitBranch } from '@tarn-code/core/git/repository';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { listSessions, type SessionListItem } from '@tarn-code/core/sessions/store/sessionList';
import { SessionService } from '@tarn-code/core/sessions/store/sessionService';
import { UsageError } from '../config/options/parseArguments.ts';
import { applyRuntimeFolder } from '../config/runtimeFolder.ts';
import type { Settings } from '../config/settingsSchema/settingsSchema.ts';

/**
 * The id of the session that `--resume` goes on with: the one of this name, or what the user picks.
 * Nothing when he leaves without one, and the name itself when no session has it.
 */
export async function chooseResumedSession(
  settings: Settings,
  name: string,
  isInteractive: boolean,
): Promise<string | undefined> {
  const cwd = process.cwd();
  applyRuntimeFolder(settings, cwd);
  const service = new SessionService(cwd);
  const named = name ? await service.findSessionsByTitle(name) : [];
  const [first, second] = named;
  if (name && !first) return name;
  if (first && !second) return first.sessionId;
  if (!isInteractive) throw new UsageError(describeChoice(name, named));

  const [{ pickSession }, { prepareTheme }] = await Promise.all([
    import('../ui/dialogs/sessions/pickSession.tsx'),
    import('../ui/themes/prepareTheme.ts'),
  ]);
  await prepareTheme(settings);
  const store = { storage: service.storage, warn: (message: string) => logger.warn(message) };
  return pickSession(
    {
      listSessions: async options =>
        first ? { items: named, hasMore: false } : listSessions(store, options),
      loadSession: sessionId => service.loadSession(sessionId),
    },
    getCachedGitBranch(cwd),
  );
}

function describeChoice(name: string, named: readonly SessionListItem[]): string {
  if (!name) return '--resume needs the id of a session here.\nChoose one from: tarn sessions list';
  const rows = named.map(({ sessionId, customTitle }) => `  ${sessionId}  ${customTitle ?? ''}`);
  return [`Several sessions are called "${name}". Choose one by its id:`, ...rows].join('\n');
}

const logger = createDebugLogger('SESSION_PICKER');
