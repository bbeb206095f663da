import type { Config } from '@tarn-code/core/config/config';
import { t } from '../../i18n/translate.ts';

/**
 * A goal rests from the moment in which its user is asked about it; else the session could not be left
 * when he answers. Gives a function that lets it go on.
 */
export async function holdGoal(config: Config): Promise<(() => void) | undefined> {
  const goals = config.getGoalRuntime();
  if (goals?.getSnapshot().goal?.status !== 'active') return undefined;
  await goals.dispatch({ action: 'pause', reason: t('You want to leave the session.') });
  return () => void goals.dispatch({ action: 'resume' }).catch(() => {});
}

/** What only this session would go on with by itself, a line for each. */
export function listEndingWork(config: Config): string[] {
  const goal = config.getGoalRuntime()?.getSnapshot().goal;
  return [
    ...(goal?.status === 'active'
      ? [t('The goal: {{objective}}', { objective: goal.objective })]
      : []),
    ...(config.getCronScheduler()?.scheduler.describeEnding() ?? []),
  ];
}
