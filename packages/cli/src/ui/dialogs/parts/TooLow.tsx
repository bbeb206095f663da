import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';

/** In place of a question that the window has no room for: nobody can agree to what he does not see. */
export function TooLow(): ReactNode {
  return (
    <Text wrap="truncate" color={theme.status.warning}>
      {t('Esc refuses. A larger window shows what is asked.')}
    </Text>
  );
}
