import { type ReactNode, useLayoutEffect } from 'react';
import { t } from '../../../i18n/translate.ts';
import type { Reading } from '../../../text/reading.ts';
import { Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';

/** Enough to tell a yes from a no. */
export const MIN_QUESTION_COLUMNS = 16;

/** In place of a question that the window has no room for: nobody can agree to what he does not see. */
export function TooLow({ reading }: { reading: Reading }): ReactNode {
  useLayoutEffect(() => reading.noteHidden(), [reading]);
  return (
    <Text wrap="truncate" color={theme.status.warning}>
      {t('Esc refuses. A larger window shows what is asked.')}
    </Text>
  );
}
