/*
 * Shows the settings that a setup is about to write and waits for a yes or a no. The error of a
 * failed save, if there is one, and the JSON become rows of one scrolling list, with the key hint
 * below it. Enter hands over to the flow's submit and escape to its leave.
 */
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { colorize } from '../../markdown/colorCarry.ts';
import { Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { drawPlainText } from '../mcp/drawServer.ts';
import { ScrolledRows } from '../parts/ScrolledRows.tsx';
import type { SetupStepProps } from './SetupSteps.tsx';

/** Everything once more before it counts. The key is masked. */
export function ReviewStep({ flow, width, height }: SetupStepProps): ReactNode {
  const { submitError, previewJson } = flow.state;
  useKeypress(
    key => {
      // The promise is dropped, since a failed save comes back as submitError in the state and is
      // drawn above the JSON.
      if (keyMatchers.submit(key)) void flow.submit();
      else if (keyMatchers.escape(key)) flow.leave();
    },
    { isActive: true },
  );
  // Colour goes on each finished row, after the text has been laid out at the width.
  const draw = (text: string, color?: string) =>
    drawPlainText(text, width).map(row => ({ text: color ? colorize(row.text, color) : row.text }));
  return (
    <>
      <ScrolledRows
        rows={[
          ...(submitError ? draw(submitError, theme.status.error) : []),
          ...draw(t('The following JSON will be saved to settings.json:'), theme.text.primary),
          ...draw(previewJson),
        ]}
        height={Math.max(1, height - 1)}
        isFocused
        takesArrows
      />
      <Text color={theme.text.secondary} wrap="truncate">
        {t('Enter to save, Esc to go back')}
      </Text>
    </>
  );
}
