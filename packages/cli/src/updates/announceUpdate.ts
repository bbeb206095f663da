/** Looks for a newer version once a day, and offers it or says how to get it. */
import { join } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { atomicWriteFile } from '@tarn-code/core/utils/files/atomicWrite';
import { readTextIfPresent } from '@tarn-code/core/utils/files/readTextIfPresent';
import { getMarkerPath, runThrottledOnce } from '../housekeeping/markers.ts';
import { t } from '../i18n/translate.ts';
import {
  canRelaunchAfterUpdate,
  isUpdatedByHost,
  updateAfterExit,
} from '../runtime/waitingParent.ts';
import { getCliVersion, getPackageJson } from '../utils/version.ts';
import { canUpdateItself, getInstallationInfo } from './installKind.ts';
import { findUpdate } from './updateCheck.ts';
import { updateEventEmitter } from './updateEvents.ts';
import { formatUpdateInstructions } from './updateTexts.ts';

/** Never fails, and says nothing about a registry that does not answer. */
export async function announceUpdate(isAutoUpdateOn: boolean): Promise<void> {
  // A build from a checkout has no channel: a stranger's package of the same name must not be offered.
  const channel = getPackageJson()?.config?.releaseChannel;
  if (!channel || QUIET_VARIABLES.some(name => process.env[name])) return;
  try {
    const marker = getMarkerPath(Storage.getGlobalTarnDir(), 'update-check');
    await runThrottledOnce('update-check', marker, async () => {
      const current = getCliVersion();
      const installation = getInstallationInfo(undefined, isAutoUpdateOn);
      const update = await findUpdate(installation, current, channel);
      if (!update || update.latest === readTextIfPresent(getSkippedVersionPath())) return;
      const { latest } = update;
      const canUpdate = canUpdateItself(installation) && canRelaunchAfterUpdate();
      if (!canUpdate && !isUpdatedByHost()) {
        // It does not update itself here, whatever the settings say.
        const lines = formatUpdateInstructions(getInstallationInfo(), latest);
        const news = t('Tarn Code {{latest}} is available. This is {{current}}.', {
          latest,
          current,
        });
        updateEventEmitter.emit('update-info', { message: [news, ...lines].join('\n') });
      } else if (isAutoUpdateOn) updateAfterExit();
      else updateEventEmitter.emit('update-offer', { current, latest });
    });
  } catch (error) {
    logger.debug('The check for a newer version failed:', error);
  }
}

/** Automated builds, containers, and users who don't want to hear of it. */
const QUIET_VARIABLES = ['CI', 'SANDBOX', 'container', 'TARN_CODE_SKIP_UPDATE_CHECK'];

/** The user wants to hear of the next version only. */
export async function skipVersion(version: string): Promise<void> {
  await atomicWriteFile(getSkippedVersionPath(), version, { mode: 0o600 });
}

function getSkippedVersionPath(): string {
  return join(Storage.getGlobalTarnDir(), 'housekeeping', 'skipped-version');
}

const logger = createDebugLogger('UPDATE');
