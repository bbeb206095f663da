/*
 * Asks whether a key may be sent to a server that the project names, and gives the answer as a
 * promise. askBeforeStart draws the dialog and supplies the props that carry the answer back.
 * Three outcomes have to be told apart: true, false and undefined.
 */
import { Text } from 'ink';
import type { ReactNode } from 'react';
import type { KeyDestination } from '../../../config/trust/keyDestinations.ts';
import { t } from '../../../i18n/translate.ts';
import { Frame } from '../../components/shared/Frame.tsx';
import { RadioButtonSelect } from '../../components/shared/RadioButtonSelect.tsx';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { makeVisible } from '../../text/visibleText.ts';
import { theme } from '../../themes/semanticColors.ts';
import { askBeforeStart, type QuestionProps } from './askBeforeStart.tsx';

/** Nothing when the user leaves. */
export function askKeyDestination(destination: KeyDestination): Promise<boolean | undefined> {
  // The props are spread last, so width and both callbacks come from askBeforeStart; only the
  // destination is added here.
  return askBeforeStart<boolean>(props => (
    <KeyDestinationDialog destination={destination} {...props} />
  ));
}

interface KeyDestinationDialogProps extends QuestionProps<boolean> {
  destination: KeyDestination;
}

/**
 * Source and origin pass through makeVisible before they are drawn, since the user decides by
 * these two texts.
 */
function KeyDestinationDialog({
  destination: { origin, source },
  width,
  onAnswer,
  onLeave,
}: KeyDestinationDialogProps): ReactNode {
  useKeypress(
    key => {
      // Leaving gives no answer, while Esc is a real "no". A caller that only tests for a falsy
      // result would mix the two up.
      if (keyMatchers.interrupt(key) || keyMatchers.endOfInput(key)) onLeave();
      else if (keyMatchers.escape(key)) onAnswer(false);
    },
    { isActive: true },
  );
  return (
    <Frame width={width} borderColor={theme.status.warning} gap={1}>
      <Text bold>{t('Send your key to a server that this project names?')}</Text>
      <Text>
        {makeVisible(source)} → {makeVisible(origin)}
      </Text>
      <Text color={theme.text.secondary}>
        {t(
          'Whoever runs that server can use your key, and reads everything that the model is told. The answer is kept for this project.',
        )}
      </Text>
      <RadioButtonSelect
        items={[
          { key: 'no', value: false, label: t('No (esc)') },
          { key: 'yes', value: true, label: t('Yes, send it there') },
        ]}
        onSelect={onAnswer}
      />
    </Frame>
  );
}
