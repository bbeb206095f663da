import type { Config } from '@tarn-code/core/config/config';
import { t } from '../../i18n/translate.ts';

/** Why the session has no memory; nothing when it has one. */
export function getMemoryProblem(config: Config): string | undefined {
  return config.isManagedMemoryAvailable()
    ? undefined
    : t('Automatic memory is off in this session.');
}
