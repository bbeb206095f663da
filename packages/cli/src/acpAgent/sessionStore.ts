import { SessionService } from '@tarn-code/core/sessions/store/sessionService';
import { runInRuntimeFolder } from '../config/runtimeFolder.ts';
import type { ExtParams } from './extMethods/extHandler.ts';
import { readFolder } from './extMethods/requestFields.ts';
import type { Session } from './session/acpSession.ts';
import { loadCachedSettings } from './settingsCache.ts';

/** The stored sessions of the folder that a request is about, or of a live session's project. */
export function withSessionStore<Result>(
  params: ExtParams,
  session: Session | undefined,
  run: (store: SessionService) => Promise<Result>,
): Promise<Result> {
  const ofSession = session?.config.getSessionService();
  if (ofSession) return run(ofSession);
  const folder = readFolder(params);
  return runInRuntimeFolder(loadCachedSettings(folder).merged, folder, () =>
    run(new SessionService(folder)),
  );
}
