/** Which tips the user has seen, so that he does not see the same one each time. */
import { mkdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { atomicWriteJSON } from '@tarn-code/core/utils/files/atomicWrite';

export interface TipHistory {
  /** With this session. */
  readonly sessionCount: number;
  isCooledDown: (id: string, cooldownPrompts: number, sessionPromptCount: number) => boolean;
  /** Rises with time; 0 for a tip that was never shown. */
  getLastShown: (id: string) => number;
  recordShown: (id: string, sessionPromptCount: number) => void;
  /** Done when everything so far is written. */
  saved: () => Promise<void>;
}

const REST_SESSIONS = 10;

interface Showing {
  session: number;
  promptCount: number;
}

/** One file for all sessions of the user. Of two that start at once, one showing may get lost. */
export function getTipHistory(file = getTipHistoryPath()): TipHistory {
  const stored = read(file);
  const sessionCount = stored.sessionCount + 1;
  const shown = new Map(stored.shown);
  let saving = Promise.resolve();
  let isDue = false;
  const save = () => {
    if (isDue) return;
    isDue = true;
    saving = saving
      .then(() => {
        isDue = false;
        const sessions = [...shown].map(([id, { session }]) => [id, session]);
        const shownSessions = Object.fromEntries(sessions);
        mkdirSync(path.dirname(file), { recursive: true });
        return atomicWriteJSON(file, { sessionCount, shown: shownSessions });
      })
      .catch(error => logger.debug('The tips that were shown could not be noted:', error));
  };
  save();
  return {
    sessionCount,
    isCooledDown: (id, cooldownPrompts, sessionPromptCount) => {
      const last = shown.get(id);
      if (!last) return true;
      if (last.session !== sessionCount) return sessionCount - last.session > REST_SESSIONS;
      return cooldownPrompts > 0 && sessionPromptCount - last.promptCount >= cooldownPrompts;
    },
    getLastShown: id => shown.get(id)?.session ?? 0,
    recordShown: (id, promptCount) => {
      shown.set(id, { session: sessionCount, promptCount });
      save();
    },
    saved: () => saving,
  };
}

function getTipHistoryPath(): string {
  return path.join(Storage.getGlobalTarnDir(), 'tips.json');
}

function read(file: string): { sessionCount: number; shown: Array<[string, Showing]> } {
  try {
    const stored: unknown = JSON.parse(readFileSync(file, 'utf8'));
    if (typeof stored === 'object' && stored && 'sessionCount' in stored && 'shown' in stored) {
      const { sessionCount, shown } = stored;
      return {
        sessionCount: typeof sessionCount === 'number' ? sessionCount : 0,
        shown: Object.entries(Object(shown)).flatMap(([id, session]) =>
          typeof session === 'number' ? [[id, { session, promptCount: 0 }]] : [],
        ),
      };
    }
  } catch {
    // The first session, or a file that was damaged: then all tips are new again.
  }
  return { sessionCount: 0, shown: [] };
}

const logger = createDebugLogger('TIPS');
