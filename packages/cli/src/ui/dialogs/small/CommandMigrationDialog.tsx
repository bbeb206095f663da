/*
 * Lists the command files in the older form and asks whether to convert them now or later. Both
 * choices and Esc go through choose, which closes the dialog first; converting then reports into
 * the session history, one success line with the count and one warning for each text that came
 * back as left.
 */
import { tildeifyPath } from '@tarn-code/core/utils/paths/paths';
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import {
  migrateTomlCommands,
  restFromMigration,
} from '../../../slashCommands/loaders/commandMigration.ts';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { Text } from '../../renderer/elements.ts';
import { DescriptiveRadioButtonSelect } from '../parts/DescriptiveRadioButtonSelect.tsx';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { useTypingGuard } from '../parts/useTypingGuard.ts';

/** Offers to write own commands anew in the form that is looked after. */
export function CommandMigrationDialog({
  session,
  parameters: { tomlFiles },
  width,
  height,
  onClose,
  onPromptKey = () => {},
}: DialogProps<'command-migration'>): ReactNode {
  const { addItem } = session.history;
  // One guard serves both ways of answering: choose asks it whether it is open, and the choice
  // list has focus only while it takes keys.
  const guard = useTypingGuard({ isActive: true, takesText: false, onPromptKey });
  const choose = async (choice: 'convert' | 'later') => {
    // A choice made while the guard is closed is dropped, Esc included, since Esc also comes
    // through here.
    if (!guard.isOpen()) return;
    // Closes before the files are converted, so the outcome can't be shown in the dialog and goes
    // to the history.
    onClose();
    if (choice === 'later') return restFromMigration();
    const { converted, left } = await migrateTomlCommands(tomlFiles.map(({ path }) => path));
    if (converted.length > 0) {
      const text = t('Commands written anew: {{count}}', { count: String(converted.length) });
      addItem({ type: 'success', text });
    }
    for (const text of left) addItem({ type: 'warning', text });
  };
  useKeypress(
    key => {
      // Esc counts as "Not now", so it also calls restFromMigration rather than merely closing.
      if (keyMatchers.escape(key)) void choose('later');
    },
    { isActive: true },
  );
  const names = tomlFiles.map(({ scope, path }) => `${scope}: ${tildeifyPath(path)}`);
  return (
    <DialogFrame
      title={t('Some of your commands are in an older form.')}
      {...{ width, height }}
      hints={describeKeys({ move: true, choose: true, escape: 'close' })}
    >
      {room => {
        // The choices get their rows first and the names take what is left. With 10 rows and 8
        // names, 6 names are shown and 4 rows remain; with 3 rows no name is shown and the choices
        // get all 3.
        const nameRows = Math.max(0, Math.min(names.length, room.rows - CHOICE_ROWS));
        return (
          <>
            {names.slice(0, nameRows).map(name => (
              <Text key={name} wrap="truncate-middle">
                {makeVisibleLine(name)}
              </Text>
            ))}
            <DescriptiveRadioButtonSelect
              items={[
                {
                  key: 'convert',
                  value: 'convert' as const,
                  title: t('Write them anew as Markdown'),
                  description: t('The old files are kept with the ending .bak'),
                },
                {
                  key: 'later',
                  value: 'later' as const,
                  title: t('Not now'),
                  description: t('Asks again in a week'),
                },
              ]}
              isFocused={guard.takesKeys}
              maxRows={Math.max(1, room.rows - nameRows)}
              onSelect={choice => void choose(choice)}
            />
          </>
        );
      }}
    </DialogFrame>
  );
}

/**
 * Rows held back for the two choices, each with a title and a description.
 */
const CHOICE_ROWS = 4;
