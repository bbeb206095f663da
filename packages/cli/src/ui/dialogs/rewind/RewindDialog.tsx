/*
 * Leads through up to three steps: a searchable list of prompts, the choice of what to restore,
 * and a question about files outside of the project if there are any. The state `chosen` and
 * `waitingChoice` decides which step is drawn, and Escape clears them in reverse order. The list
 * also holds rows that undo earlier restores, and these run at once without a further step. Each
 * restore or undo goes through `run`, which lets one work at a time and closes the dialog on
 * success.
 */
import { canUndoRewind } from '@tarn-code/core/engine/conversation/rewindConversation';
import type {
  ReplacedCopies,
  RewindStats,
} from '@tarn-code/core/sessions/fileHistory/fileHistoryService';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { tildeifyPath } from '@tarn-code/core/utils/paths/paths';
import { type ReactNode, useRef, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import { RadioButtonSelect } from '../../components/shared/RadioButtonSelect.tsx';
import {
  listRewindTurns,
  type PromptItem,
  type RestoreChoice,
  rewind,
  undoRestore,
  undoRewoundConversation,
} from '../../conversation/rewind.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { wrapText } from '../../markdown/wrapText.ts';
import { Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { DescriptiveRadioButtonSelect } from '../parts/DescriptiveRadioButtonSelect.tsx';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { ScrolledRows } from '../parts/ScrolledRows.tsx';
import { SearchList } from '../parts/SearchList.tsx';
import type { SearchRow } from '../parts/searchRows.ts';
import { getRestoreOptions } from './restoreOptions.ts';

/** Takes the session back to before an earlier prompt: its files, its conversation, or both. */
export function RewindDialog({
  session,
  width,
  height,
  onClose,
}: DialogProps<'rewind'>): ReactNode {
  // Read once when the dialog opens. The hint about a lost conversation compares `chosen.item`
  // with the last entry by identity, so the objects must stay the same between drawings.
  const [turns] = useState(() => listRewindTurns(session.history));
  const [chosen, setChosen] = useState<{ item: PromptItem; stats?: RewindStats }>();
  const [problem, setProblem] = useState<string>();

  /** Chosen, but files outside of the project would go back as well. */
  const [waitingChoice, setWaitingChoice] = useState<RestoreChoice>();
  // The service may be absent. Then no files are counted, no stats are fetched, and only the
  // conversation can be restored.
  const history = session.starting.config.getFileHistoryService();
  const replacedCount = history?.countReplaced() ?? 0;

  // Fetches the figures before the options appear, because `getRestoreOptions` offers files only
  // if the stats list changed ones. A failed lookup counts as no stats, so the conversation can
  // still be restored.
  const choose = async (item: PromptItem) => {
    // Prompts of a session that kept no files have nothing to restore.
    const stats = await history?.getRewindStats(item.promptId).catch(() => undefined);
    setChosen({ item, ...(stats && { stats }) });
  };
  // A ref and not state, since a second key may arrive before the next drawing and must already
  // see that work is under way.
  const isRestoring = useRef(false);
  // A second call during a running restore is dropped. On failure the dialog stays open with the
  // message, and a pending question about outside files is withdrawn, so the user is back at the
  // options. The flag is released either way, which allows another try.
  const run = async (work: () => Promise<void>) => {
    if (isRestoring.current) return;
    isRestoring.current = true;
    try {
      await work();
      onClose();
    } catch (error) {
      setWaitingChoice(undefined);
      setProblem(getErrorMessage(error));
    } finally {
      isRestoring.current = false;
    }
  };
  // `undefined` is a value of its own here: it stands for the last restore of files, while a
  // `ReplacedCopies` names an older one.
  const undo = (what: ReplacedCopies | 'conversation' | undefined) =>
    what === 'conversation' ? undoRewoundConversation(session) : undoRestore(session, what);
  // May run twice for one choice. With two files outside, `both` first comes without
  // `restoresOutside` and is only parked in `waitingChoice`; the answer then calls again with
  // `true` or `false`, and that goes on to `rewind`. The test is for `undefined` and not for
  // falsehood, or the answer "no" would ask the same question forever. Choices that touch no
  // files, `cancel` among them, go straight on.
  const restore = (choice: RestoreChoice, restoresOutside?: boolean) => {
    if (!chosen) return;
    const touchesFiles = choice === 'both' || choice === 'code';
    const isAsked = restoresOutside !== undefined;
    if (touchesFiles && !isAsked && (chosen.stats?.filesOutside.length ?? 0) > 0) {
      setWaitingChoice(choice);
    } else void run(() => rewind(session, chosen.item, choice, restoresOutside));
  };
  useKeypress(
    key => {
      // Escape goes back one step, from the question to the options and from there to the list.
      // With nothing chosen it is left to the list's own `onEscape`, which closes the dialog.
      // During a restore it does nothing, so the step can't change under the running work.
      if (!chosen || isRestoring.current || !keyMatchers.escape(key)) return;
      if (waitingChoice) setWaitingChoice(undefined);
      else setChosen(undefined);
    },
    { isActive: true },
  );

  // A value is either a prompt or an object with `undo`, and `onSelect` tells them apart by that
  // property. Prompts are numbered from 1 in the order of `turns`, and the list starts at the last
  // one.
  const rows: Array<SearchRow<PromptItem | { undo: ReplacedCopies | 'conversation' | undefined }>> =
    turns.map((item, index) => ({
      key: String(item.id),
      value: item,
      label: `#${index + 1} ${getFirstLine(item)}`,
    }));
  // This count is of files and not of restores: it shows how many the last restore replaced.
  if (replacedCount > 0) {
    const label = t('Undo the last restore of files ({{count}})', { count: String(replacedCount) });
    rows.push({ key: 'undo', value: { undo: undefined }, label });
  }
  // The conversation has its own undo, apart from that of the files, so after restoring both there
  // may be two rows to choose from.
  if (canUndoRewind(session.starting.config)) {
    const label = t('Undo the last restore of the conversation');
    rows.push({ key: 'undo conversation', value: { undo: 'conversation' }, label });
  }
  // Older restores carry their time, since several may be listed at once. The index keeps their
  // keys distinct even when two times read the same.
  for (const [index, older] of (history?.listOlderReplaced() ?? []).entries()) {
    const time = new Date(older.time).toLocaleTimeString();
    const values = { count: String(older.copies.size), time };
    const label = t('Undo the restore of files at {{time}} ({{count}})', values);
    rows.push({ key: `undo ${index}`, value: { undo: older }, label });
  }
  // The search hint goes once a prompt is chosen, because the later steps have no search field.
  const hints = describeKeys({
    move: true,
    choose: true,
    search: !chosen,
    escape: chosen ? 'back' : 'close',
  });
  return (
    <DialogFrame
      title={chosen ? `${t('Rewind')}: ${getFirstLine(chosen.item)}` : t('Rewind')}
      width={width}
      height={height}
      hints={hints}
    >
      {room => (
        <>
          {problem !== undefined && (
            <Text color={theme.status.error} wrap="truncate">
              {makeVisibleLine(problem)}
            </Text>
          )}
          {chosen && waitingChoice ? (
            <OutsideStep
              files={chosen.stats?.filesOutside ?? []}
              width={room.width}
              height={room.rows - (problem === undefined ? 0 : 1)}
              onAnswer={restoresOutside => restore(waitingChoice, restoresOutside)}
            />
          ) : chosen ? (
            <>
              <DescriptiveRadioButtonSelect
                items={getRestoreOptions(chosen.stats).map(({ key, label, detail }) => ({
                  key,
                  value: key,
                  title: label,
                  ...(detail && { description: detail }),
                }))}
                maxRows={room.rows - (problem === undefined ? 0 : 1)}
                onSelect={choice => restore(choice)}
              />
              {!chosen.stats && history?.isEnabled() && (
                <Text color={theme.text.secondary} wrap="truncate">
                  {t('The files stay as they are: there are no copies from before this prompt.')}
                </Text>
              )}
              {chosen.stats && chosen.stats.filesFailed.length > 0 && (
                <Text color={theme.status.warning} wrap="truncate">
                  {t('Of these files there is no copy: {{files}}', {
                    files: makeVisibleLine(
                      chosen.stats.filesFailed.map(file => tildeifyPath(file)).join(', '),
                    ),
                  })}
                </Text>
              )}
              {chosen.stats && chosen.stats.filesChanged.length > 0 && room.rows > OPTION_ROWS && (
                <Text color={theme.text.secondary} wrap="truncate">
                  {t('What shell commands have changed stays as it is.')}
                </Text>
              )}
              {chosen.item !== turns.at(-1) && room.rows > OPTION_ROWS + 1 && (
                <Text color={theme.text.secondary} wrap="truncate">
                  {t(
                    'A restored conversation loses what was said since. To keep that, use /branch first.',
                  )}
                </Text>
              )}
            </>
          ) : (
            <SearchList
              width={room.width}
              height={room.rows - (problem === undefined ? 0 : 1)}
              rows={rows}
              initialKey={String(turns.at(-1)?.id)}
              onSelect={item => void ('undo' in item ? run(() => undo(item.undo)) : choose(item))}
              onEscape={onClose}
              emptyText={t('There is no earlier prompt to go back to.')}
            />
          )}
        </>
      )}
    </DialogFrame>
  );
}

/** The agent of a sandbox, or a file of the project, may have led it there. */
function OutsideStep({
  files,
  width,
  height,
  onAnswer,
}: {
  /**
   * Full paths as the stats give them; they are shortened and made visible only for display.
   */
  files: readonly string[];
  width: number;
  height: number;
  /**
   * Gets `false` to leave these files alone and `true` to restore them as well. Both answers carry
   * the restore out; only Escape goes back without one.
   */
  onAnswer: (restoresOutside: boolean) => void;
}): ReactNode {
  const answers = [
    { key: 'no', value: false, label: t('Leave them as they are') },
    { key: 'yes', value: true, label: t('Restore them, too') },
  ];
  const question = t('These files lie outside of the project:');
  // The question is a row like the paths, so it scrolls with them and a long list can't push the
  // answers off the screen. With a height of 10, the two answers leave 8 rows for the scrolled
  // part, and at least one row is kept in a very low terminal.
  const lines = [question, ...files.map(file => makeVisibleLine(tildeifyPath(file)))];
  return (
    <>
      <ScrolledRows
        rows={lines.flatMap(line => wrapText(line, width, { hard: true })).map(text => ({ text }))}
        height={Math.max(1, height - answers.length)}
        isFocused
      />
      <RadioButtonSelect items={answers} onSelect={onAnswer} leavesPageKeys />
    </>
  );
}

/**
 * Used for both the rows and the title, which have room for one line only. The limit of 1 stops
 * the split after the first line, however long the prompt is. If nothing but blanks is left of it,
 * a placeholder stands in.
 */
function getFirstLine({ text }: PromptItem): string {
  return text.split('\n', 1)[0]?.trim() || t('(empty prompt)');
}

/** The answers, the figures of one of them, and an error. */
const OPTION_ROWS = 6;
