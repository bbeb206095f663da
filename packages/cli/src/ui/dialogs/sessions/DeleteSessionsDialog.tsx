/*
 * Lists the saved sessions, lets the user tick several, and asks once before removing them.
 * `sessions` holds what was read, `ticked` the ids marked so far, and `wanted` the sessions in
 * question; while `wanted` is set, the confirmation replaces the list. After the removal the
 * result or the error goes into the history and the dialog closes.
 */
import type { SessionListItem } from '@tarn-code/core/sessions/store/sessionList';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { type ReactNode, useEffect, useState } from 'react';
import { fireSessionDeleteHook } from '../../../hooks/sessionDeleteHook.ts';
import { t } from '../../../i18n/translate.ts';
import { fmtDurationShort } from '../../../text/shortDuration.ts';
import { ConfirmStep } from '../parts/ConfirmStep.tsx';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { SearchList } from '../parts/SearchList.tsx';

/** Deletes saved sessions, several at once if wanted. The running one is not offered. */
export function DeleteSessionsDialog({
  session,
  width,
  height,
  onClose,
}: DialogProps<'delete-sessions'>): ReactNode {
  const { config } = session.starting;
  // `undefined` means still loading, and an empty list means there are none. The empty text of the
  // list depends on this difference.
  const [sessions, setSessions] = useState<readonly SessionListItem[]>();
  const [ticked, setTicked] = useState<ReadonlySet<string>>(new Set());
  const [wanted, setWanted] = useState<readonly SessionListItem[]>();
  useEffect(() => {
    const read = async () => {
      const page = await config.getSessionService()?.listSessions({ size: MAX_SESSIONS });
      const own = config.getSessionId();
      // The running session is filtered out after the page is read, so it can take up one of the
      // places. Without a session service the list is empty, as it is after a failed read.
      setSessions(page?.items.filter(({ sessionId }) => sessionId !== own) ?? []);
    };
    read().catch(() => setSessions([]));
  }, [config]);

  const remove = async (isConfirmed: boolean) => {
    // A "no" only clears `wanted` and leads back to the list, where the ticks are still set.
    if (!isConfirmed || !wanted) return setWanted(undefined);
    try {
      const ids = wanted.map(({ sessionId }) => sessionId);
      const result = await config.getSessionService()?.removeSessions(ids);
      // The hook fires only for ids reported as removed, not for all that were asked for.
      for (const id of result?.removed ?? []) fireSessionDeleteHook(config, id);
      // With 5 sessions wanted and 3 removed, 2 count as failed and the message becomes a warning.
      // Without a service all of them count as failed.
      const failed = ids.length - (result?.removed.length ?? 0);
      session.history.addItem({
        type: failed > 0 ? 'warning' : 'info',
        text:
          failed > 0
            ? t('Deleted: {{count}}. Not deleted, because they are open or gone: {{failed}}', {
                count: String(result?.removed.length ?? 0),
                failed: String(failed),
              })
            : t('Deleted sessions: {{count}}', { count: String(ids.length) }),
      });
    } catch (error) {
      session.history.addItem({ type: 'error', text: getErrorMessage(error) });
    }
    // Reached after a failure too, as the error already stands in the history.
    onClose();
  };
  const toggle = ({ sessionId }: SessionListItem) => {
    setTicked(before => {
      // A new set is needed, because React skips the drawing when it gets the same object back.
      const next = new Set(before);
      // `delete` returns false if the id was not there, so this one line both unticks and ticks.
      if (!next.delete(sessionId)) next.add(sessionId);
      return next;
    });
  };
  const hints = describeKeys({ move: true, choose: true, search: !wanted, escape: 'close' });
  return (
    <DialogFrame title={t('Delete sessions')} width={width} height={height} hints={hints}>
      {room =>
        wanted ? (
          <ConfirmStep
            width={room.width}
            height={room.rows}
            question={`${t('These sessions will be gone for good:')}\n${wanted.map(nameOf).join('\n')}`}
            yesLabel={t('Delete them')}
            onAnswer={isConfirmed => void remove(isConfirmed)}
          />
        ) : (
          <SearchList
            width={room.width}
            height={room.rows}
            rows={(sessions ?? []).map(item => ({
              key: item.sessionId,
              value: item,
              label: `${ticked.has(item.sessionId) ? '[x]' : '[ ]'} ${nameOf(item)}`,
              description: fmtDurationShort(Date.now() - item.mtime),
            }))}
            onToggle={toggle}
            onSelect={item => {
              // Ticked sessions take precedence: with two ticked, Return on a third asks about
              // those two only. With no tick, the row under the cursor is meant.
              const chosen = (sessions ?? []).filter(({ sessionId }) => ticked.has(sessionId));
              setWanted(chosen.length > 0 ? chosen : [item]);
            }}
            onEscape={onClose}
            emptyText={sessions ? t('No sessions found.') : t('Loading…')}
          />
        )
      }
    </DialogFrame>
  );
}

function nameOf({ customTitle, prompt, goalObjective }: SessionListItem): string {
  return customTitle || prompt || goalObjective || t('(no prompt)');
}

/**
 * The list reads a single page of this size and doesn't fetch another.
 */
const MAX_SESSIONS = 500;
