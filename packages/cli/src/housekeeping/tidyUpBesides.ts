import type { Config } from '@tarn-code/core/config/config';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { registerCleanup } from '@tarn-code/core/runtime/exitCleanup';
import type { LoadedSettings } from '../config/settings/settings.ts';

/** Behind the start, and never in the way of the answer. */
export function tidyUpBesides(config: Config, settings: LoadedSettings): void {
  worker ??= loadWorker();
  worker
    .then(({ startNonInteractiveOpenAILogHousekeeping: start }) => start(config, settings))
    .catch(error => logger.warn('Old captures of requests stay for now:', error));
}

/** One for all sessions of the process. */
let worker: ReturnType<typeof loadWorker> | undefined;

async function loadWorker() {
  const loaded = await import('./headlessWorker.ts');
  registerCleanup(loaded.stopNonInteractiveOpenAILogHousekeeping);
  return loaded;
}

const logger = createDebugLogger('HEADLESS');
