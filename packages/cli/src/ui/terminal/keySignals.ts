/**
 * The interface reads Ctrl+C as a key. It comes as a signal when the interface did not react for a while, and
 * when another program has the terminal: the system sends it to all that run there.
 */
import { followBorrowers } from '@tarn-code/core/runtime/borrowedTerminal';
import {
  followAbruptSignals,
  isExitCleanupRunning,
  registerSignalHandler,
} from '@tarn-code/core/runtime/exitCleanup';
import {
  followKeys,
  isAwaitedByParent,
  tellBorrower,
  tellTerminal,
} from '../../runtime/waitingParent.ts';
import { mayHaveKeyFlags } from './kittyProtocol.ts';

export interface KeySignals {
  /** The interface reads keys from now on. */
  hold: () => void;
  /** Another program reads them. */
  lend: () => void;
  dispose: () => void;
}

export function followKeySignals(stdin: NodeJS.ReadStream, reclaimKeys: () => void): KeySignals {
  let areKeysSignals = false;
  let isLent = false;
  let forgetLending: (() => void) | undefined;
  let forgetKeySignals: (() => void) | undefined;
  const unregister = registerSignalHandler(signal => {
    if (signal !== 'SIGINT' || isExitCleanupRunning()) return false;
    if (areKeysSignals) stdin.emit('data', Buffer.from(CTRL_C));
    return areKeysSignals || isLent;
  });
  // Ctrl+\ is a key as well, and meant for the program that has the terminal.
  const forgetAbruptSignals = followAbruptSignals(signal => signal === 'SIGQUIT' && isLent);
  const forgetKeys = followKeys({
    hasKeyFlags: mayHaveKeyFlags,
    onKeysAreSignals: areSignals => {
      forgetKeySignals?.();
      if (areSignals) {
        areKeysSignals = true;
        return;
      }
      // From here on no key makes a signal, but one may be on its way still.
      reclaimKeys();
      forgetKeySignals = afterLastSignals(() => {
        areKeysSignals = false;
      });
    },
  });
  const forgetBorrowers = isAwaitedByParent() ? followBorrowers(tellBorrower) : () => {};
  return {
    hold: () => {
      tellTerminal('held');
      forgetLending?.();
      forgetLending = afterLastSignals(() => {
        isLent = false;
      });
    },
    lend: () => {
      forgetLending?.();
      isLent = true;
      tellTerminal('lent');
    },
    dispose: () => {
      unregister();
      forgetAbruptSignals();
      forgetKeys();
      forgetBorrowers();
      tellTerminal('free');
    },
  };
}

const CTRL_C = '\x03';

/**
 * Signals of a time in which this process was held up are heard somewhat later. The clock of its timers is
 * late, too, until it has looked for news.
 */
function afterLastSignals(run: () => void): () => void {
  let isForgotten = false;
  setImmediate(() => {
    setTimeout(() => setImmediate(() => isForgotten || run()), LAST_SIGNAL_MS).unref();
  });
  return () => {
    isForgotten = true;
  };
}

const LAST_SIGNAL_MS = 300;
