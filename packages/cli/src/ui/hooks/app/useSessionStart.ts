import type { Logger } from '@tarn-code/core/sessions/messageLog';
import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import type { HistoryItem } from '../../history/historyItem.ts';
import {
  findRemainingProblem,
  type StartingSession,
  type StartupHost,
  type StartupState,
  startSession,
} from '../../startupSequence.ts';
import { StateStore } from '../stateStore.ts';

interface SessionStartHost extends Pick<StartupHost, 'addItem' | 'submit'> {
  loadHistory: (items: readonly HistoryItem[]) => void;
  messageLog: Logger;
  openCredentials: () => void;
  /** Gives what has waited back to the user. */
  returnQueue: () => void;
}

export interface SessionStart {
  phase: StartupState['phase'];
  /** What waits may go out. Stays the same function. */
  isReady: () => boolean;
  credentialsProblem: string | undefined;
  /** The newest first; nothing until they have been read. */
  earlierPrompts: readonly string[] | undefined;
  /** Looks again when something was missing, and tells the user when it still is. */
  canReachModel: () => Promise<boolean>;
}

/** Starts the session behind the first frame. */
export function useSessionStart(session: StartingSession, host: SessionStartHost): SessionStart {
  const latest = useRef(host);
  latest.current = host;
  const [store] = useState(() => new StartStore());
  const { startup, credentialsProblem } = useSyncExternalStore(store.subscribe, store.get);
  const [earlierPrompts, setEarlierPrompts] = useState<readonly string[]>();

  useEffect(() => {
    const start = async () => {
      await startSession(session, {
        addItem: item => latest.current.addItem(item),
        submit: text => latest.current.submit(text),
        showResumedHistory: items => latest.current.loadHistory(items),
        setState: state => {
          if (state.phase === 'failed' || store.get().credentialsProblem !== undefined) {
            latest.current.returnQueue();
          }
          store.change({ startup: state });
        },
        reportCredentials: problem => {
          store.change({ credentialsProblem: problem });
          latest.current.openCredentials();
        },
      });
      const { messageLog } = latest.current;
      await messageLog.initialize();
      setEarlierPrompts(await messageLog.getPreviousUserMessages());
    };
    // The first frame goes out before that, and the first key is seen.
    const timer = setImmediate(() => void start());
    return () => clearImmediate(timer);
  }, [session, store]);

  const canReachModel = async () => {
    const { startup: state, credentialsProblem: known } = store.get();
    if (state.phase === 'failed') {
      latest.current.addItem({ type: 'error', text: state.message });
      return false;
    }
    if (known === undefined) return true;
    const problem = await findRemainingProblem(session);
    store.change({ credentialsProblem: problem });
    if (problem !== undefined) latest.current.openCredentials();
    return problem === undefined;
  };
  return {
    ...{ phase: startup.phase, credentialsProblem, earlierPrompts, canReachModel },
    isReady: store.isReady,
  };
}

interface StartFacts {
  startup: StartupState;
  credentialsProblem: string | undefined;
}

class StartStore extends StateStore<StartFacts> {
  constructor() {
    super({ startup: { phase: 'starting' }, credentialsProblem: undefined });
  }

  change(facts: Partial<StartFacts>): void {
    this.set({ ...this.get(), ...facts });
  }

  /** After a failure too: commands still work. */
  readonly isReady = (): boolean => this.get().startup.phase !== 'starting';
}
