/*
 * Shows the state of a dictation: a level meter while it records, otherwise a word for the work
 * that follows. The text understood so far stands below in either case, freed of control codes and
 * drawn on one line. When idle it draws nothing.
 */
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { escapeAnsiCtrlCodes } from '../../../text/textSanitising.ts';
import type { DictationState } from '../../../voice/dictation.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';

export interface VoiceIndicatorProps extends Omit<DictationState, 'audioLevel'> {
  audioLevel?: number;
}

/** Below the prompt while it is dictated: whether the microphone is on, and what was understood. */
export function VoiceIndicator({
  status,
  interimText,
  audioLevel = 0,
}: VoiceIndicatorProps): ReactNode {
  if (status === 'idle') return null;
  return (
    <Box flexDirection="column">
      {status === 'recording' ? (
        <Text wrap="truncate">
          <Text color={theme.status.error}>● </Text>
          <Text color={theme.text.accent}>{drawLevel(audioLevel)}</Text>
          <Text color={theme.text.secondary}>{`  ${t('listening…')}`}</Text>
        </Text>
      ) : (
        <Text color={theme.status.warning}>
          {`◆ ${status === 'refining' ? t('refining…') : t('transcribing…')}`}
        </Text>
      )}
      {interimText && (
        <Text dimColor wrap="truncate">
          {escapeAnsiCtrlCodes(interimText).replace(/\s+/g, ' ')}
        </Text>
      )}
    </Box>
  );
}

function drawLevel(level: number): string {
  const heights = '▁▂▃▄▅▆▇█';
  // Three bars of different shares look like a meter though there is one level. At 0.5 the
  // products 2.1, 3.5 and 2.8 round to 2, 4 and 3, which draws ▃▅▄. Levels above 1 stay at the
  // tallest bar.
  return [0.6, 1, 0.8]
    .map(share => heights[Math.min(7, Math.round(level * share * 7))] ?? '')
    .join('');
}
