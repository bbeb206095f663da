/*
 * Builds a single info item on what mode `auto` does and costs, with a second line only where
 * rules are set aside.
 */
import type { Config } from '@tarn-code/core/config/config';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import { t } from '../../i18n/translate.ts';
import type { HistoryItemContent } from '../history/historyItem.ts';

/** What somebody should know who has just switched mode `auto` on. */
export function getAutoModeNotices(config: Config): HistoryItemContent[] {
  // Without a permission manager there are no rules to name.
  const rules = config.getPermissionManager()?.getSetAsideRules() ?? [];
  const lines = [
    t(
      'In auto mode a model judges each call that would have waited for you, by what you have typed. Each judgement costs a request.',
    ),
    ...(rules.length > 0
      ? [
          t('These rules would let anything run, and are set aside meanwhile: {{rules}}', {
            rules: rules.map(sanitizeLine).join(', '),
          }),
        ]
      : []),
  ];
  // Both lines share one item: two rules still make one line, joined by a comma.
  return [{ type: 'info', text: lines.join('\n') }];
}
