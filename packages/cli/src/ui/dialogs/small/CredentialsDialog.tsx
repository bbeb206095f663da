/*
 * Shows a notice with the problem and the path of the settings file, and waits for Enter or Esc.
 * It holds no state and changes nothing itself; the caller decides through onClose what comes
 * next.
 */
import { sanitizeMultilineForDisplay } from '@tarn-code/core/utils/text/sanitizeText';
import { Text } from 'ink';
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { Frame } from '../../components/shared/Frame.tsx';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { theme } from '../../themes/semanticColors.ts';

interface CredentialsDialogProps {
  /**
   * Shown as given apart from sanitizing, which allows several lines, so it should already be a
   * sentence for the user.
   */
  problem: string;
  /** Where the settings of the user lie. */
  settingsPath: string;
  width: number;
  onClose: () => void;
}

/** Says what is missing before a model can answer. */
export function CredentialsDialog({
  problem,
  settingsPath,
  width,
  onClose,
}: CredentialsDialogProps): ReactNode {
  useKeypress(
    key => {
      // Both keys do the same, because there is nothing to choose here.
      if (keyMatchers.escape(key) || keyMatchers.submit(key)) onClose();
    },
    { isActive: true },
  );
  return (
    <Frame width={width} borderColor={theme.status.warning} gap={1}>
      <Text bold>{t('No model can answer yet')}</Text>
      <Text>{sanitizeMultilineForDisplay(problem)}</Text>
      <Text color={theme.text.secondary}>
        {t('Settings file: {{path}}', { path: sanitizeMultilineForDisplay(settingsPath) })}
      </Text>
      <Text color={theme.text.secondary}>
        {t('Your prompt is kept. Enter or Esc goes back to it.')}
      </Text>
    </Frame>
  );
}
