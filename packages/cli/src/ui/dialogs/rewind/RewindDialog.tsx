import type { FileDiffStats } from '@tarn-code/core/sessions/fileHistory/turnDiffs';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { Text } from 'ink';
import { type ReactNode, useRef, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import {
  listRewindTurns,
  type PromptItem,
  type RestoreChoice,
  rewind,
} from '../../conversation/rewind.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { theme } from '../../themes/semanticColors.ts';
import { DescriptiveRadioButtonSelect } from '../parts/DescriptiveRadioButtonSelect.tsx';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { SearchList } from '../parts/SearchList.tsx';
import { getRestoreOptions } from './restoreOptions.ts';

/** Takes the session back to before an earlier prompt: its files, its conversation, or both. */
export function RewindDialog({
  session,
  width,
  height,
  onClose,
}: DialogProps<'rewind'>): ReactNode {
  const [turns] = useState(() => listRewindTurns(session.history.items.get()));
  const [chosen, setChosen] = useState<{ item: PromptItem; stats?: FileDiffStats }>();
  const [problem, setProblem] = useState<string>();

  const choose = async (item: PromptItem) => {
    const history = session.starting.config.getFileHistoryService();
    // Prompts of a session that kept no files have nothing to restore.
    const stats = await history?.getRewindStats(item.promptId).catch(() => undefined);
    setChosen({ item, ...(stats && { stats }) });
  };
  const isRestoring = useRef(false);
  const restore = async (choice: RestoreChoice) => {
    if (!chosen || isRestoring.current) return;
    isRestoring.current = true;
    try {
      await rewind(session, chosen.item, choice);
      onClose();
    } catch (error) {
      setProblem(getErrorMessage(error));
    } finally {
      isRestoring.current = false;
    }
  };
  useKeypress(
    key => {
      if (chosen && !isRestoring.current && keyMatchers.escape(key)) setChosen(undefined);
    },
    { isActive: true },
  );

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
          {chosen ? (
            <>
              <DescriptiveRadioButtonSelect
                items={getRestoreOptions(chosen.stats).map(({ key, label, detail }) => ({
                  key,
                  value: key,
                  title: label,
                  ...(detail && { description: detail }),
                }))}
                maxRows={room.rows - (problem === undefined ? 0 : 1)}
                onSelect={choice => void restore(choice)}
              />
              {chosen.stats && chosen.stats.filesChanged.length > 0 && room.rows > OPTION_ROWS && (
                <Text color={theme.text.secondary} wrap="truncate">
                  {t('What shell commands have changed stays as it is.')}
                </Text>
              )}
            </>
          ) : (
            <SearchList
              width={room.width}
              height={room.rows - (problem === undefined ? 0 : 1)}
              rows={turns.map((item, index) => ({
                key: String(item.id),
                value: item,
                label: `#${index + 1} ${getFirstLine(item)}`,
              }))}
              initialKey={String(turns.at(-1)?.id)}
              onSelect={item => void choose(item)}
              onEscape={onClose}
              emptyText={t('There is no earlier prompt to go back to.')}
            />
          )}
        </>
      )}
    </DialogFrame>
  );
}

function getFirstLine({ text }: PromptItem): string {
  return text.split('\n', 1)[0]?.trim() || t('(empty prompt)');
}

/** The answers, the figures of one of them, and an error. */
const OPTION_ROWS = 6;
