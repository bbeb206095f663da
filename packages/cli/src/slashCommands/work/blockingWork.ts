import { listBlockingWork } from '@tarn-code/core/agents/background/backgroundWork';
import type { Config } from '@tarn-code/core/config/config';
import { t } from '../../i18n/translate.ts';

/** Why the session can't be left now; nothing when it can. What was stopped already does not count. */
export function describeBlockingWork(config: Config, baseMessage: string): string | undefined {
  const work = listBlockingWork(config);
  if (work.length === 0) return undefined;
  // Its results would be gone, whether or not it still runs.
  const isArenaOpen = work.some(({ kind }) => kind === 'contestant');
  return [
    isArenaOpen
      ? t('An arena is open. Take a result over with /arena select, or end it with /arena stop.')
      : baseMessage,
    ...work.map(({ label }) => `- ${label}`),
    ...(isArenaOpen ? [] : [t('Use /tasks to inspect them, then retry.')]),
  ].join('\n');
}
