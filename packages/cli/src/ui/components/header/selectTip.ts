/*
 * Chooses one tip for a given moment and, at startup, records the choice so that the tip rests in
 * later sessions. The history is asked twice: first to rule out tips that still rest, then to
 * decide between equal priorities.
 */
import { t } from '../../../i18n/translate.ts';
import { getTipHistory, type TipHistory } from './tipHistory.ts';
import { getTips, type Tip, type TipContext } from './tipRegistry.ts';

export function selectTip(
  trigger: string,
  context: TipContext,
  tips: readonly Tip[],
  history: Pick<TipHistory, 'isCooledDown' | 'getLastShown'>,
): Tip | undefined {
  // The filter makes a new array, so sorting leaves the caller's list as it was. A tip without a
  // showing counts as 0 and goes before a seen one of equal priority. With no tip left, the result
  // is undefined.
  return tips
    .filter(
      tip =>
        tip.trigger === trigger &&
        isRelevant(tip, context) &&
        history.isCooledDown(tip.id, tip.cooldownPrompts, context.sessionPromptCount),
    )
    .sort(
      (one, other) =>
        other.priority - one.priority ||
        history.getLastShown(one.id) - history.getLastShown(other.id),
    )[0];
}

/**
 * A check that throws counts as "not relevant", so one broken tip does not keep the others from
 * being chosen.
 */
function isRelevant(tip: Tip, context: TipContext): boolean {
  try {
    return tip.isRelevant(context);
  } catch {
    return false;
  }
}

/** Gives its text, in the language of the moment. Also notes that it was shown: ask once in a session. */
export function pickStartupTip(history: TipHistory = getTipHistory()): () => string {
  const { sessionCount } = history;
  const context: TipContext = {
    lastPromptTokenCount: 0,
    contextWindowSize: 0,
    sessionPromptCount: 0,
    sessionCount,
    platform: process.platform,
  };
  const tip = selectTip('startup', context, getTips(), history);
  if (!tip) return () => t('Type / to see all available commands.');
  history.recordShown(tip.id, 0);
  return tip.getText;
}
