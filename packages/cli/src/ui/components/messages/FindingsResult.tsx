import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';

interface FindingsResultProps {
  /** From a transcript, perhaps: nothing is taken for granted. */
  findings: ReadonlyArray<Record<string, unknown>>;
  /** How many were left out when the list was stored. */
  omitted: number;
  availableHeight: number;
  width: number;
}

/** One row for each finding; how it shows itself stands below it when all of that has room. */
export function FindingsResult(props: FindingsResultProps): ReactNode {
  const { findings, omitted, availableHeight, width } = props;
  const hasRoom = findings.length * 2 < availableHeight;
  const rows = findings.length + (omitted > 0 ? 1 : 0);
  const shown = rows > availableHeight ? findings.slice(0, availableHeight - 1) : findings;
  const hidden = findings.length - shown.length + omitted;
  return (
    <Box flexDirection="column" width={width}>
      {shown.map((finding, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a finding may have nothing but its place.
        <FindingRow key={index} finding={finding} showsScenario={hasRoom} />
      ))}
      {hidden > 0 && (
        <Text color={theme.text.secondary}>
          {hidden === 1
            ? t('1 more finding')
            : t('{{count}} more findings', { count: String(hidden) })}
        </Text>
      )}
    </Box>
  );
}

function FindingRow({
  finding,
  showsScenario,
}: {
  finding: Record<string, unknown>;
  showsScenario: boolean;
}): ReactNode {
  const read = (name: string) => sanitizeLine(String(finding[name] ?? ''));
  const severity = read('severity');
  const place = finding['line'] === undefined ? read('file') : `${read('file')}:${read('line')}`;
  const scenario = read('failureScenario');
  return (
    <>
      <Text wrap="truncate">
        <Text color={SEVERITY_COLORS()[severity] ?? theme.text.secondary}>{severity}</Text>
        <Text color={theme.text.accent}>{` ${place} `}</Text>
        {read('shortSummary')}
      </Text>
      {showsScenario && scenario && (
        <Text wrap="truncate" color={theme.text.secondary}>{`  ${scenario}`}</Text>
      )}
    </>
  );
}

const SEVERITY_COLORS = (): Readonly<Record<string, string | undefined>> => ({
  Critical: theme.status.error,
  Suggestion: theme.status.warning,
});
