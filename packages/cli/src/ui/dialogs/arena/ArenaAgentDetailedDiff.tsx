/*
 * Shows the diff of one agent as coloured rows that scroll, or a short notice if there are none.
 * The lines of the diff are prepared once for each result and handed to ScrolledRows, which gets
 * the arrow keys. The view keeps no state of its own: whoever opens it decides through onClose
 * what comes next.
 */
import type { ArenaAgentResult } from '@tarn-code/core/agents/arena/arenaResult';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import { type ReactNode, useMemo } from 'react';
import { expandTabs } from '../../../text/textWidth.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { colorize } from '../../markdown/colorCarry.ts';
import { Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import { describeKeys } from '../parts/keyHints.ts';
import { ScrolledRows } from '../parts/ScrolledRows.tsx';
import { getDiffLineColor, getVisibleDiffLines } from './diffLines.ts';

interface ArenaAgentDetailedDiffProps {
  result: Pick<ArenaAgentResult, 'model' | 'diff'>;
  width: number;
  height: number;
  onClose: () => void;
}

/** All that one agent has changed. */
export function ArenaAgentDetailedDiff(props: ArenaAgentDetailedDiffProps): ReactNode {
  const { result, width, height, onClose } = props;
  // Kept between drawings, as a diff can be long; only another result object makes the rows anew.
  const rows = useMemo(
    () =>
      getVisibleDiffLines(result.diff).map(line => {
        const text = sanitizeLine(expandTabs(line));
        // The colour is chosen by the line as the diff has it, since the shown text begins with
        // two spaces instead of the diff's own sign.
        return { text: colorize(`  ${text}`, getDiffLineColor(line)) };
      }),
    [result],
  );
  useKeypress(
    key => {
      // The key that opens this view in ArenaSelectDialog closes it too. The handler there is
      // inactive meanwhile, so one press does not do both.
      if (keyMatchers.escape(key) || keyMatchers.expandDetails(key)) onClose();
    },
    { isActive: true },
  );
  const hints = describeKeys({ move: true, escape: 'back' });
  return (
    <DialogFrame title={`Detailed Diff · ${result.model.modelId}`} {...{ width, height, hints }}>
      {room =>
        rows.length > 0 ? (
          <ScrolledRows rows={rows} height={room.rows} isFocused takesArrows />
        ) : (
          <Text color={theme.text.secondary}>{'  No diff available.'}</Text>
        )
      }
    </DialogFrame>
  );
}
