/*
 * Draws a dialog that sets one setting from a list of values. A chosen value is saved for the
 * current scope through changeSettings, noted in the history, and closes the dialog; a failure
 * keeps it open and becomes its status. With more than one scope, an extra row on top leads to the
 * scope selector, which takes the place of the list until a scope is chosen or Escape is pressed.
 * Changing the scope writes nothing by itself.
 */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { type ReactNode, useState } from 'react';
import { changeSettings } from '../../../config/watchers/changeSettings.ts';
import { t } from '../../../i18n/translate.ts';
import type { DialogName } from '../../../slashCommands/model/dialogRequests.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { DialogFrame, type DialogStatus } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { ScopeSelector } from '../parts/ScopeSelector.tsx';
import { SearchList } from '../parts/SearchList.tsx';
import type { SearchRow } from '../parts/searchRows.ts';
import { getScopeItems } from './settingScopes.ts';

interface ScopedChoiceProps extends Omit<DialogProps<DialogName>, 'parameters'> {
  title: string;
  /** The dotted key of the setting. */
  settingKey: string;
  rows: ReadonlyArray<SearchRow<string>>;
  initialProblem?: string;
  onHighlight?: (value: string) => void;
  /** What is drawn below the list, and in how many rows. */
  preview?: { rows: number; view: ReactNode };
}

/**
 * Shares the keys and values of the rows. The NUL in front keeps it apart from ordinary setting
 * values.
 */
const SCOPE_ROW = '\0scope';

/** Chooses the value of one setting, in one of the files. */
export function ScopedChoice(props: ScopedChoiceProps): ReactNode {
  const { session, title, settingKey: key, rows, initialProblem, onClose, preview } = props;
  const { settings } = session.starting;
  const scopes = getScopeItems(settings);
  const [scope, setScope] = useState<'User' | 'Workspace'>('User');
  const scopeLabel = scopes.find(({ value }) => value === scope)?.label ?? scope;
  const [isChoosingScope, setIsChoosingScope] = useState(false);
  // The initial problem is read at the first drawing only; a later change of that prop does not
  // show.
  const [status, setStatus] = useState<DialogStatus | undefined>(
    initialProblem === undefined ? undefined : { text: initialProblem, isError: true },
  );
  // Listens only while the scope selector is shown. In the list, Escape arrives through onEscape
  // and closes the dialog.
  useKeypress(
    pressed => {
      if (keyMatchers.escape(pressed)) setIsChoosingScope(false);
    },
    { isActive: isChoosingScope },
  );
  const choose = async (value: string) => {
    // Has to come before the save, or the marker would be written as the value of the setting.
    if (value === SCOPE_ROW) return setIsChoosingScope(true);
    try {
      await changeSettings(session.starting, session.settingsFrontEnd, {
        scope,
        keys: [key],
        save: () => settings.setValues([{ scope, key, value }]),
      });
      const label = rows.find(row => row.value === value)?.label ?? value;
      session.history.addItem({ type: 'info', text: `${title}: ${label} (${scopeLabel})` });
      onClose();
    } catch (error) {
      setStatus({ text: getErrorMessage(error), isError: true });
    }
  };
  const scopeRow: SearchRow<string> = {
    key: SCOPE_ROW,
    value: SCOPE_ROW,
    label: t('Apply To'),
    description: scopeLabel,
  };
  return (
    <DialogFrame
      {...props}
      title={title}
      status={status}
      hints={describeKeys({
        move: true,
        choose: true,
        search: !isChoosingScope,
        escape: isChoosingScope ? 'back' : 'close',
      })}
    >
      {room => {
        if (isChoosingScope) {
          return (
            <ScopeSelector
              height={room.rows}
              scopes={scopes}
              initialScope={scope}
              isFocused
              onSelect={chosen => {
                // The state can hold only these two scopes. Any other choice returns to the list
                // with the scope as it was.
                if (chosen === 'User' || chosen === 'Workspace') setScope(chosen);
                setIsChoosingScope(false);
              }}
            />
          );
        }
        // The list goes first: with a preview of 6 rows, a room of 11 leaves 5 and shows both,
        // while a room of 10 leaves 4 and drops the preview.
        const hasPreview = preview !== undefined && room.rows - preview.rows >= LEAST_LIST_ROWS;
        return (
          <>
            <SearchList
              width={room.width}
              height={room.rows - (hasPreview ? preview.rows : 0)}
              rows={scopes.length > 1 ? [scopeRow, ...rows] : rows}
              initialKey={(rows.find(row => row.isCurrent) ?? rows[0])?.key ?? SCOPE_ROW}
              onSelect={value => void choose(value)}
              onHighlight={value => {
                // The scope row can be highlighted too, but callers expect a value of the setting
                // here.
                if (value !== SCOPE_ROW) props.onHighlight?.(value);
              }}
              onEscape={onClose}
            />
            {hasPreview && preview.view}
          </>
        );
      }}
    </DialogFrame>
  );
}

const LEAST_LIST_ROWS = 5;
