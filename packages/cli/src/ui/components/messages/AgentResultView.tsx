import { formatDuration } from '@tarn-code/core/utils/text/formatters';
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import { Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { countCalls } from './workStatus.ts';

/** One quiet row: what the agent does now, or what it took. */
export function AgentResultView({
  display,
}: {
  display: Readonly<Record<string, unknown>>;
}): ReactNode {
  const { status, activity, terminateReason } = display;
  if (status === 'background') {
    return <Row text={t('Goes on in the background. /tasks shows it.')} />;
  }
  const figures = describeAgentFigures(display);
  const said = status === 'running' ? activity : terminateReason;
  return <Row text={[said, figures].filter(Boolean).join(' · ')} />;
}

/** Of one that was successful they stand behind its name, and there is no other row. */
export function describeAgentFigures(display: Readonly<Record<string, unknown>>): string {
  const [calls, tokens, ms] = ['toolUses', 'tokenCount', 'durationMs'].map(
    key => Number(display[key]) || 0,
  );
  return [
    calls && countCalls(calls),
    tokens && t('{{count}} tokens', { count: String(tokens) }),
    // The time of a running one goes on behind its name.
    display['status'] !== 'running' && formatDuration(ms ?? 0, { hideTrailingZeros: true }),
  ]
    .filter(Boolean)
    .join(' · ');
}

function Row({ text }: { text: string }): ReactNode {
  return (
    <Text color={theme.text.secondary} wrap="truncate-middle">
      {makeVisibleLine(text)}
    </Text>
  );
}
