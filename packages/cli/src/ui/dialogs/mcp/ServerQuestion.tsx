/*
 * Draws a server's configuration above three answers and splits the given height between them. One
 * `Reading` links the two parts: the scrolled rows receive it, and an approval reaches `onAnswer`
 * only if it agrees. The other two answers pass without asking it.
 */
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { type ReactNode, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { Reading } from '../../../text/reading.ts';
import { RadioButtonSelect } from '../../components/shared/RadioButtonSelect.tsx';
import { ScrolledRows } from '../parts/ScrolledRows.tsx';
import { drawServerConfig } from './drawServer.ts';

export type ServerDecision = 'approved' | 'rejected' | 'later';

interface ServerQuestionProps {
  server: MCPServerConfig;
  width: number;
  /** How many rows of the screen it may take, all in all. */
  height: number;
  isFocused?: boolean;
  onAnswer: (decision: ServerDecision) => void;
}

/** Shows what would run, and asks whether it may. */
export function ServerQuestion(props: ServerQuestionProps): ReactNode {
  const { server, width, height, isFocused = true, onAnswer } = props;
  // Made once per mount, so that a redraw does not start the reading over.
  const [reading] = useState(() => new Reading());
  // The list starts on its last entry, so Enter without moving means `later`.
  const answers: Array<{ key: ServerDecision; value: ServerDecision; label: string }> = [
    { key: 'approved', value: 'approved', label: t('Allow it, as long as it stays like this') },
    { key: 'rejected', value: 'rejected', label: t('Never start it') },
    { key: 'later', value: 'later', label: t('Decide later') },
  ];
  // The text gets its minimum first, but one row stays for the answers: height 10 gives 3 for
  // answers and 7 for text, height 6 gives 2 and 4, height 3 gives 1 and 2.
  const answerRows = Math.max(1, Math.min(answers.length, height - MIN_TEXT_ROWS));
  return (
    <>
      <ScrolledRows
        rows={drawServerConfig(server, width)}
        height={Math.max(1, height - answerRows)}
        isFocused={isFocused}
        reading={reading}
      />
      <RadioButtonSelect
        items={answers}
        initialIndex={answers.length - 1}
        maxRows={answerRows}
        isFocused={isFocused}
        onSelect={answer => (answer !== 'approved' || reading.takesYes()) && onAnswer(answer)}
        leavesPageKeys
      />
    </>
  );
}

/** Of what would run, and of how to see the rest. */
const MIN_TEXT_ROWS = 4;
