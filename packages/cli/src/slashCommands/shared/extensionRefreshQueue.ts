import type { Config } from '@tarn-code/core/config/config';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { t } from '../../i18n/translate.ts';
import { refreshExtensionContentRuntime } from './extensionReload.ts';

interface RefreshQueueOptions {
  config: Config;
  reloadCommands: () => Promise<void>;
  showError: (text: string) => void;
}

/**
 * Gives the function to call whenever files of extensions have changed. One refresh runs at a time,
 * and what changes meanwhile is one more.
 */
export function createExtensionRefreshQueue(options: RefreshQueueOptions): () => Promise<void> {
  const { config, reloadCommands, showError } = options;
  let isRunning = false;
  let isPending = false;

  return async () => {
    isPending = true;
    if (isRunning) return;
    isRunning = true;
    try {
      for (let pass = 0; isPending; pass++) {
        if (pass === MAX_EXTENSION_CONTENT_REFRESH_PASSES) {
          throw new Error(t('too many extension content changes are still pending'));
        }
        isPending = false;
        // A reload takes in these changes, too.
        if (config.getExtensionRefreshState().isReloadInProgress()) return;
        await refreshExtensionContentRuntime({ config, reloadCommands });
      }
    } catch (error) {
      isPending = false;
      const message = getErrorMessage(error);
      showError(t('Changes of extensions could not be taken over: {{message}}', { message }));
    } finally {
      isRunning = false;
    }
  };
}

const MAX_EXTENSION_CONTENT_REFRESH_PASSES = 10;
