/*
 * Fetches the results of the arena, lists them with the usable ones first and hands the chosen one
 * to chooseResult, which gets onClose and a way to record a message in the session. Results
 * without success stay in the list but are disabled, with their description as the reason. Below
 * the list stand the files that the agents have changed, if there is room. The key for details
 * puts the full diff of the highlighted result in place of the dialog.
 */
import { type ArenaAgentResult, isSuccess } from '@tarn-code/core/agents/arena/arenaResult';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { type ReactNode, useEffect, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import { elapsedLabel } from '../../components/messages/workStatus.ts';
import { formatBinding } from '../../input/keyBindings.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import { describeKeys } from '../parts/keyHints.ts';
import { SearchList } from '../parts/SearchList.tsx';
import { ArenaAgentDetailedDiff } from './ArenaAgentDetailedDiff.tsx';
import type { ArenaViewProps } from './ArenaDialog.tsx';
import { getComparisonFileGroups, getDiffStats } from './arenaComparison.ts';
import { chooseResult } from './chooseResult.ts';
import { getSessionStatusLabel } from './sessionStatus.ts';

/** What each model has made of the task. Return takes one result over. */
export function ArenaSelectDialog(props: ArenaViewProps): ReactNode {
  const { session, width, height, onClose } = props;
  const { config } = session.starting;
  const [results, setResults] = useState<readonly ArenaAgentResult[]>();
  const [failure, setFailure] = useState<string>();
  // The row highlighted last. Until the list reports one, the first result stands in for it.
  const [marked, setMarked] = useState<ArenaAgentResult>();
  const [isDiffShown, setIsDiffShown] = useState(false);
  useEffect(() => {
    // Results can arrive after the dialog has closed or the config has changed; the flag keeps
    // such a late answer from setting state.
    let isGone = false;
    // Without a manager the whole chain is skipped, so neither results nor a failure are set.
    config
      .getArenaManager()
      ?.getResults()
      .then(
        found => !isGone && setResults(sortByUse(found)),
        error => !isGone && setFailure(getErrorMessage(error)),
      );
    return () => {
      isGone = true;
    };
  }, [config]);
  const shown = marked ?? results?.[0];
  useKeypress(
    key => {
      // Before the results are there, nothing is shown that could be opened, and the key does
      // nothing.
      if (keyMatchers.expandDetails(key) && shown) setIsDiffShown(true);
    },
    { isActive: !isDiffShown },
  );
  // This return has to stay below all hooks, since React needs the same ones at each drawing. The
  // results live in this component, so coming back from the diff does not fetch them again.
  if (isDiffShown && shown) {
    return (
      <ArenaAgentDetailedDiff
        {...{ result: shown, width, height }}
        onClose={() => setIsDiffShown(false)}
      />
    );
  }
  const groups = getComparisonFileGroups(
    (results ?? []).map(result => ({ ...result, label: result.model.modelId })),
  );
  const hints = describeKeys({
    move: true,
    choose: t('takes it over'),
    escape: 'close',
    others: [{ key: formatBinding('expandDetails'), does: t('shows the changes') }],
  });
  const status = failure === undefined ? undefined : { text: failure, isError: true };
  return (
    <DialogFrame title={t('Whose result do you take over?')} {...{ width, height, hints, status }}>
      {room => {
        // The common group comes even when it is empty, so it is dropped here. The order puts it
        // first, so the limit cuts groups of single agents.
        const groupRows = groups.filter(({ files }) => files.length > 0).slice(0, MAX_GROUP_ROWS);
        // The groups appear all together or not at all. Three groups need 3 + 4 = 7 rows; with 6
        // rows the list gets all of them.
        const hasGroups = room.rows >= groupRows.length + MIN_LIST_ROWS;
        return (
          <>
            <SearchList
              width={room.width}
              height={room.rows - (hasGroups ? groupRows.length : 0)}
              rows={(results ?? []).map(result => ({
                key: result.agentId,
                value: result,
                label: result.model.modelId,
                description: describeResult(result),
                ...(!isSuccess(result.status) && { disabledReason: describeResult(result) }),
              }))}
              emptyText={t('Comparing the results…')}
              onHighlight={setMarked}
              onSelect={({ agentId }) =>
                void chooseResult(config, agentId, onClose, (type, text) =>
                  session.recordDialogResult('/arena', { type, text }),
                )
              }
              onEscape={onClose}
            />
            {hasGroups &&
              groupRows.map(({ label, files }) => (
                <Text key={label} color={theme.text.secondary} wrap="truncate">
                  {makeVisibleLine(`${label}: ${files.join(', ')}`)}
                </Text>
              ))}
          </>
        );
      }}
    </DialogFrame>
  );
}

/** First those that can be taken over. */
function sortByUse(results: readonly ArenaAgentResult[]): ArenaAgentResult[] {
  // A success counts 1 and anything else 0, so if only b succeeded the difference is 1 and b moves
  // ahead. The sort is stable: equals keep the order in which they came.
  return results.toSorted((a, b) => Number(isSuccess(b.status)) - Number(isSuccess(a.status)));
}

/**
 * Empty parts are left out together with their separator, such as the figures of a result that has
 * neither summary nor diff.
 */
function describeResult(result: ArenaAgentResult): string {
  const { status, stats, approach } = result;
  return [
    getSessionStatusLabel(status).text,
    getDiffStats(result).text,
    elapsedLabel({ status, fallbackElapsedMs: stats.totalDurationMs }, 0),
    t('{{count}} tokens', { count: String(stats.totalTokens) }),
    approach,
  ]
    .filter(Boolean)
    .join(' · ');
}

const MAX_GROUP_ROWS = 6;
/**
 * The list keeps at least this many rows before the groups may take any.
 */
const MIN_LIST_ROWS = 4;
