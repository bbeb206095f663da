import { isActive, listBackgroundWork } from '@tarn-code/core/agents/background/backgroundWork';
import type { Config } from '@tarn-code/core/config/config';
import { t } from '../../i18n/translate.ts';

/** Why the session can't be left now; nothing when it can. Who was stopped already does not count. */
export function describeBlockingWork(config: Config, baseMessage: string): string | undefined {
  const running = listBackgroundWork(config).filter(
    item =>
      !item.isQuiet && (item.status === 'running' || (item.kind === 'workflow' && isActive(item))),
  );
  // Its results would be gone, whether or not it still runs.
  if (config.getArenaManager()?.isOpen()) {
    return t(
      'An arena is open. Take a result over with /arena select, or end it with /arena stop.',
    );
  }
  if (running.length === 0) return undefined;
  return [
    baseMessage,
    ...running.map(({ label }) => `- ${label}`),
    t('Use /tasks to inspect them, then retry.'),
  ].join('\n');
}
