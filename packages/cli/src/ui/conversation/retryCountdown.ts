/*
 * Turns a retry delay into items for a callback, once at the start and then every second. A new
 * start replaces the running countdown. The retry's info is held only until the count reaches zero
 * or is stopped, which is how a skip knows whether there is a wait to end.
 */
import type { RetryInfo } from '@tarn-code/core/engine/client/turnEvents';
import { TURN_TEXTS } from '@tarn-code/core/engine/conversation/turnTexts';
import { t } from '../../i18n/translate.ts';
import type { HistoryItemContent } from '../history/historyItem.ts';

/** Shows how long the engine waits before it asks the model again. */
export class RetryCountdown {
  private readonly show: (items: RetryItems) => void;
  private timer: NodeJS.Timeout | undefined;
  private info: RetryInfo | undefined;

  constructor(show: (items: RetryItems) => void) {
    this.show = show;
  }

  start(info: RetryInfo): void {
    this.stop();
    this.info = info;
    const startedAt = Date.now();
    const update = () => {
      // Taken from the clock, so late ticks don't add up. A delay of 1500 ms leaves 1500, 500,
      // then 0 instead of -500.
      const remaining = Math.max(0, info.delayMs - (Date.now() - startedAt));
      // Rounded up, so 0 appears only when the delay is over.
      const seconds = Math.ceil(remaining / 1000);
      this.show(describeRetry(info, seconds));
      if (seconds === 0) this.stop();
    };
    this.timer = setInterval(update, 1000);
    // Comes after the timer is set, so that a delay of 0 can clear it at once.
    update();
  }

  stop(): void {
    clearInterval(this.timer);
    this.timer = undefined;
    this.info = undefined;
  }

  /** Ends the wait at once. False when nothing waits. */
  skip(): boolean {
    // Read first, because stop() clears it.
    const { info } = this;
    this.stop();
    info?.skipDelay();
    return info !== undefined;
  }
}

export interface RetryItems {
  error: Extract<HistoryItemContent, { type: 'error' }>;
  countdown?: Extract<HistoryItemContent, { type: 'retry_countdown' }>;
}

function describeRetry({ message, attempt, maxRetries }: RetryInfo, left: number): RetryItems {
  const params = {
    seconds: String(left),
    attempt: String(attempt),
    maxRetries: String(maxRetries),
  };
  return {
    error: {
      type: 'error',
      text: message || t('Rate limit exceeded. Please wait and try again.'),
    },
    countdown: {
      type: 'retry_countdown',
      text:
        left === 0
          ? // The answer may take its time, and nothing is counted any more.
            t('Trying again… (attempt {{attempt}}/{{maxRetries}})', params)
          : t(TURN_TEXTS.retry, params),
    },
  };
}
