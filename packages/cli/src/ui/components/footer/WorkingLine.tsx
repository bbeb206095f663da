import { formatDuration } from '@tarn-code/core/utils/text/formatters';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import { type ReactNode, useEffect, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { formatBinding } from '../../input/keyBindings.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { StatusSpinner } from '../toolGroups/StatusSpinner.tsx';

interface WorkingLineProps {
  subject?: string | undefined;
  /** The time goes on. */
  isHidden?: boolean;
  /** A question waits for the user: that is no work. */
  isWaiting?: boolean;
  /** Escape goes to a running command. */
  isEscapeTaken?: boolean;
  /** A command of the model wants an answer that only the user can type. */
  isCommandAsking?: boolean;
  /** What agents have used that the answer waits for. */
  agentTokens?: number;
}

/** Says that something is under way, for how long, and how to stop it. */
export function WorkingLine({
  subject,
  isHidden = false,
  isWaiting = false,
  isEscapeTaken = false,
  isCommandAsking = false,
  agentTokens = 0,
}: WorkingLineProps): ReactNode {
  const [workedMs, setWorkedMs] = useState(0);
  useEffect(() => {
    if (isWaiting) return undefined;
    let last = Date.now();
    const count = () => {
      const now = Date.now();
      const passed = now - last;
      last = now;
      setWorkedMs(worked => worked + passed);
    };
    const timer = setInterval(count, 1000);
    return () => {
      clearInterval(timer);
      count();
    };
  }, [isWaiting]);
  const seconds = Math.floor(workedMs / 1000);
  const duration = formatDuration(seconds * 1000, { hideTrailingZeros: true });
  const remarks = [
    ...(seconds > 0 ? [duration] : []),
    ...(agentTokens > 0 ? [t('{{count}} tokens', { count: String(agentTokens) })] : []),
    ...(isCommandAsking && !isEscapeTaken
      ? [t('{{key}} to answer the command', { key: formatBinding('toggleShellInputFocus') })]
      : []),
    ...(isEscapeTaken ? [] : [t('esc to cancel')]),
  ];
  if (isHidden) return null;
  return (
    <Box marginTop={1}>
      <Box width={2} flexShrink={0}>
        <StatusSpinner altText={t('Working')} />
      </Box>
      <Text wrap="truncate">
        {subject ? sanitizeLine(subject) : t('Working')}
        <Text color={theme.text.secondary}>{remarks.length > 0 && ` (${remarks.join(', ')})`}</Text>
      </Text>
    </Box>
  );
}
