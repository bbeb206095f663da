/** Tells the user of troubles of the program itself, while it still goes on. */
import { Storage } from '@tarn-code/core/config/storage/storage';
import { isDebugLogFileEnabled } from '@tarn-code/core/log/debugLogger';
import { t } from '../../i18n/translate.ts';
import { appEvents } from '../../runtime/appEvents.ts';
import type { InterfaceSession } from './interfaceSession.ts';

/** Gives a function that ends it. */
export function showProgramTroubles({
  history,
  starting: { config },
}: Pick<InterfaceSession, 'history' | 'starting'>): () => void {
  const showError = (text: string) => void history.addItem({ type: 'error', text });
  const nameLog = () => {
    // Without a log file there is no path worth naming, so the event passes silently.
    if (!isDebugLogFileEnabled()) return;
    const text = `${t('Debug log')}: ${Storage.getDebugLogPath(config.getSessionId())}`;
    void history.addItem({ type: 'info', text });
  };
  appEvents.on('log-error', showError).on('open-debug-console', nameLog);

  const monitor = config.getMemoryPressureMonitor();
  const warnOfMemory = (cleanup: FruitlessCleanup) => {
    const { consecutiveIneffectiveCleanups = 0, consecutiveFailures = 0 } = cleanup;
    // The larger count decides, and they are not added up: 2 and 2 stay at 2 and are silent, 0 and
    // 3 reach the limit of 3. A missing count is 0.
    const times = Math.max(consecutiveIneffectiveCleanups, consecutiveFailures);
    // How often the warning comes is up to the monitor: nothing here remembers that one was shown.
    if (cleanup.recommendation.action !== 'aggressive' || times < TIMES_BEFORE_WARNING) return;
    const text = t(
      'The memory is almost used up, and clearing up does not help. The conversation is saved: leave, and go on with "tarn --resume".',
    );
    void history.addItem({ type: 'warning', text });
  };
  // Without a monitor just the two app events are followed.
  monitor?.on('memory-cleanup-ineffective', warnOfMemory).on('memory-cleanup-failed', warnOfMemory);
  // `off` finds a listener by identity, so it needs the very functions that were given to `on`.
  return () => {
    appEvents.off('log-error', showError).off('open-debug-console', nameLog);
    monitor?.off('memory-cleanup-ineffective', warnOfMemory);
    monitor?.off('memory-cleanup-failed', warnOfMemory);
  };
}

/**
 * The part of both events that is read here; an event may bring one count, both or none.
 */
interface FruitlessCleanup {
  recommendation: { action: string };
  consecutiveIneffectiveCleanups?: number;
  consecutiveFailures?: number;
}

/** Freed memory may go back to the system a little later, so the first time tells nothing. */
const TIMES_BEFORE_WARNING = 3;
