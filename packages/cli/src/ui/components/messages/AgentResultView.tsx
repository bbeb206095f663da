import { formatDuration } from '@tarn-code/core/utils/text/formatters';
import { Text } from 'ink';
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import { theme } from '../../themes/semanticColors.ts';

/** One quiet row: what the agent does now, or what it took. */
export function AgentResultView({
  display,
}: {
  display: Readonly<Record<string, unknown>>;
}): ReactNode {
  const { status, activity, terminateReason, toolUses, tokenCount, durationMs } = display;
  if (status === 'background') {
    return <Row text={t('Goes on in the background. /tasks shows it.')} />;
  }
  const figures = [
    t('{{count}} calls', { count: String(Number(toolUses) || 0) }),
    t('{{count}} tokens', { count: String(Number(tokenCount) || 0) }),
    formatDuration(Number(durationMs) || 0, { hideTrailingZeros: true }),
  ].join(' · ');
  const said = status === 'running' ? activity : terminateReason;
  return <Row text={typeof said === 'string' && said ? `${said} · ${figures}` : figures} />;
}

function Row({ text }: { text: string }): ReactNode {
  return (
    <Text color={theme.text.secondary} wrap="truncate-middle">
      {makeVisibleLine(text)}
    </Text>
  );
}
