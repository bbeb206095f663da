/*
 * Shows for each agent of the arena its status, time, tokens and error, read anew from the manager
 * every second. Once all have settled, the results are fetched as well, to add the changed lines
 * to each row, and Return leads on to the selection.
 */
import type { ArenaAgentState } from '@tarn-code/core/agents/arena/arenaResult';
import { isSettled } from '@tarn-code/core/agents/runtime/agentStatus';
import { type ReactNode, useEffect, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { elapsedLabel } from '../../components/messages/workStatus.ts';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import { describeKeys } from '../parts/keyHints.ts';
import { SearchList } from '../parts/SearchList.tsx';
import type { ArenaViewProps } from './ArenaDialog.tsx';
import { getDiffStats } from './arenaComparison.ts';
import { getSessionStatusLabel } from './sessionStatus.ts';

/** How far each of the models is. */
export function ArenaStatusDialog(props: ArenaViewProps): ReactNode {
  const { session, width, height, onClose, openArenaDialog } = props;
  const manager = session.starting.config.getArenaManager();
  // Read at once, so that the first drawing does not wait for the timer.
  const [states, setStates] = useState(() => manager?.getAgentStates() ?? []);
  // By agent id, as "+2/-2". Empty until all agents have settled, and describeState leaves the
  // part out.
  const [changes, setChanges] = useState<ReadonlyMap<string, string>>(new Map());
  // An empty list counts as done too, since "every" holds for it.
  const isDone = states.every(({ status }) => isSettled(status));
  // The timer runs as long as the dialog is open, even when all are done, and must be cleared with
  // it.
  useEffect(() => {
    const timer = setInterval(() => setStates(manager?.getAgentStates() ?? []), REFRESH_MS);
    return () => clearInterval(timer);
  }, [manager]);
  // Depends on isDone and not on the states, which are replaced every second: otherwise each
  // refresh would fetch the results again.
  useEffect(() => {
    if (!isDone) return undefined;
    let isGone = false;
    void manager?.getResults().then(results => {
      if (isGone) return;
      setChanges(new Map(results.map(result => [result.agentId, getDiffStats(result).text])));
    });
    return () => {
      isGone = true;
    };
  }, [isDone, manager]);
  const hints = describeKeys({
    ...(isDone && { choose: t('compares the results') }),
    escape: 'close',
  });
  return (
    <DialogFrame title={manager?.getTask() ?? ''} {...{ width, height, hints }}>
      {room => (
        <SearchList
          width={room.width}
          height={room.rows}
          rows={states.map(state => ({
            key: state.agentId,
            value: state,
            label: state.model.modelId,
            description: describeState(state, changes.get(state.agentId)),
          }))}
          onSelect={() => {
            // While an agent still works, the choice of a row does nothing, in line with the
            // hints, which name that key only when all are done.
            if (isDone) openArenaDialog('select');
          }}
          onEscape={onClose}
        />
      )}
    </DialogFrame>
  );
}

/**
 * The changes come from outside because the states are polled without them; the error stands last.
 */
function describeState({ status, stats, error }: ArenaAgentState, changes = ''): string {
  const time = elapsedLabel({ status, fallbackElapsedMs: stats.totalDurationMs }, 0);
  return [
    getSessionStatusLabel(status).text,
    time,
    t('{{count}} tokens', { count: String(stats.totalTokens) }),
    changes,
    error ?? '',
  ]
    .filter(Boolean)
    .join(' · ');
}

const REFRESH_MS = 1_000;
