/*
 * Draws the settings dialog and decides what a chosen row does. The view state selects what is
 * drawn: the searchable list under its tabs, the scope selector, or a text field for one setting.
 * A chosen row can open the selector or the field, hand over to another dialog, step to its next
 * value, or just name the file to edit. Stepping and the field both end in save, which checks the
 * value, stores it for the current scope and reports through the status. Values are read for that
 * same scope, so switching it changes both what is shown and what is written.
 */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { type ReactNode, useState } from 'react';
import type { SettingScope } from '../../../config/settings/settings.ts';
import { getEffectiveValue } from '../../../config/settings/settingValues.ts';
import { getSettingDefinition } from '../../../config/settingsSchema/settingsSchema.ts';
import { t } from '../../../i18n/translate.ts';
import type { DialogRequest } from '../../../slashCommands/model/dialogRequests.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { DialogFrame, type DialogStatus } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { LineField } from '../parts/LineField.tsx';
import { ScopeSelector } from '../parts/ScopeSelector.tsx';
import { SearchList } from '../parts/SearchList.tsx';
import type { SearchRow } from '../parts/searchRows.ts';
import { ConfigTabBar } from './ConfigTabBar.tsx';
import { findValueFault, saveSetting } from './saveSetting.ts';
import { handOffSetting, hasOwnDialog, type SettingDialogs } from './settingHandOff.ts';
import { describeSettingRow } from './settingRow.ts';
import { getScopeItems } from './settingScopes.ts';
import {
  buildSettingsListItems,
  getConfigTab,
  getConfigTabOrder,
  nextToggleValue,
  parseEditCommit,
  type SettingsListItem,
} from './settingsList.ts';

type Scope = Extract<SettingScope, 'User' | 'Workspace'>;
type Row = SettingsListItem | 'scope';

/** Shows what can be set, and in which file it is kept. Each change counts at once. */
export function SettingsDialog(props: DialogProps<'settings'>): ReactNode {
  const { session, onClose } = props;
  const { settings } = session.starting;
  const scopes = getScopeItems(settings);
  const [scope, setScope] = useState<Scope>('User');
  const [tab, setTab] = useState('all');
  const [isTabRowFocused, setIsTabRowFocused] = useState(false);
  // An object is the setting that is being edited in the text field; the strings name the other
  // two views.
  const [view, setView] = useState<'list' | 'scope' | SettingsListItem>('list');
  /** Where the list goes on after another view. */
  const [lastKey, setLastKey] = useState<string>();
  const [status, setStatus] = useState<DialogStatus>();
  // The items depend on the scope and the tabs on the items, so both are worked out again at each
  // drawing.
  const items = buildSettingsListItems({ excludeWorkspaceRestricted: scope === 'Workspace' });
  const tabs = getConfigTabOrder(items);
  useKeypress(
    key => {
      if (view === 'scope' && keyMatchers.escape(key)) setView('list');
      // The view is still that of the last drawing, so an Escape that has just left the scope
      // selector stops here and does not close the dialog as well. While the list has the focus,
      // it handles its own keys.
      if (view !== 'list' || !isTabRowFocused) return;
      if (keyMatchers.escape(key)) onClose();
      else if (keyMatchers.selectionDown(key) || keyMatchers.submit(key)) setIsTabRowFocused(false);
    },
    { isActive: true },
  );

  // Only a successful save returns to the list. After a fault or an error the view stays, so the
  // text field remains open and shows the message.
  const save = async (item: SettingsListItem, value: unknown) => {
    const fault = findValueFault(item, value);
    if (fault) return setStatus({ text: fault, isError: true });
    const label = scopes.find(each => each.value === scope)?.label ?? scope;
    try {
      setStatus({ text: await saveSetting(session, item, value, { value: scope, label }) });
      setView('list');
    } catch (error) {
      setStatus({ text: getErrorMessage(error), isError: true });
    }
  };

  const choose = (row: Row) => {
    setStatus(undefined);
    // The selector and the field replace the list, which is mounted anew afterwards and starts at
    // this key.
    setLastKey(row === 'scope' ? row : row.key);
    if (row === 'scope') return setView('scope');
    const { key, type } = row;
    // Asked before the toggle, so that a setting with its own dialog is never stepped or edited
    // here.
    if (hasOwnDialog(key)) return handOffSetting(key, createDialogs(session, onClose));
    // The comparison with undefined matters, because false is a value to save too. Without a next
    // value, strings and numbers go to the text field.
    const next = nextToggleValue(getSettingDefinition(key), readValue(key));
    if (next !== undefined) return void save(row, next);
    if (type === 'string' || type === 'number') return setView(row);
    // Neither a step nor a line of text fits what is left, so the user is pointed to the file of
    // the current scope.
    setStatus({ text: t('Edit it in {{path}}', { path: settings.forScope(scope).path }) });
  };
  // The function choose above already uses this constant, which works because it runs only after
  // the drawing has finished.
  const readValue = (key: string) =>
    getEffectiveValue(key, settings.forScope(scope).settings, settings.merged);

  const toRow = (item: SettingsListItem): SearchRow<Row> =>
    describeSettingRow(item, scope, settings);
  const scopeRow: SearchRow<Row> = {
    key: 'scope',
    value: 'scope',
    label: t('Apply To'),
    description: scopes.find(({ value }) => value === scope)?.label,
  };

  // This frame gets no status of its own, since the field shows the error. A missing value starts
  // as empty text, while false or 0 would appear as written.
  if (typeof view === 'object') {
    return (
      <DialogFrame
        {...props}
        title={view.label}
        hints={describeKeys({ choose: t('saves'), escape: 'back' })}
      >
        {room => (
          <LineField
            width={room.width}
            initialText={String(readValue(view.key) ?? '')}
            error={status?.isError ? status.text : undefined}
            onChange={() => setStatus(undefined)}
            onSubmit={text => void save(view, parseEditCommit(view.key, view.type, text))}
            onEscape={() => {
              // An error about the abandoned text would otherwise appear in the frame of the list.
              setStatus(undefined);
              setView('list');
            }}
          />
        )}
      </DialogFrame>
    );
  }
  const hints =
    view === 'scope'
      ? describeKeys({ move: true, choose: true, escape: 'back' })
      : describeKeys({ move: true, choose: t('changes'), search: true, escape: 'close' });
  // The tab is the key of SearchList, so a switch of tabs mounts a fresh list. Its rows come from
  // the active tab, but searchedRows holds the items of all tabs, so a search is not bound to one.
  // The tab bar costs one row: a room of 12 leaves 11 for the list, and a room of 1 still gives it
  // 1.
  return (
    <DialogFrame {...props} title={t('Settings')} status={status} hints={hints}>
      {room =>
        view === 'scope' ? (
          <ScopeSelector
            height={room.rows}
            scopes={scopes}
            initialScope={scope}
            isFocused
            onSelect={chosen => {
              // Only scopes that the state can hold are taken over; the list comes back in either
              // case.
              if (chosen === 'User' || chosen === 'Workspace') setScope(chosen);
              setView('list');
            }}
          />
        ) : (
          <>
            <ConfigTabBar
              tabs={tabs}
              activeTab={tab}
              focused={isTabRowFocused}
              width={room.width}
              onChange={setTab}
            />
            <SearchList
              key={tab}
              width={room.width}
              height={Math.max(1, room.rows - 1)}
              rows={[
                ...(scopes.length > 1 ? [scopeRow] : []),
                ...items.filter(({ key }) => tab === 'all' || getConfigTab(key) === tab).map(toRow),
              ]}
              searchedRows={items.map(toRow)}
              {...(lastKey !== undefined && { initialKey: lastKey })}
              isFocused={!isTabRowFocused}
              onSelect={choose}
              onToggle={choose}
              onLeave={() => setIsTabRowFocused(true)}
              onEscape={onClose}
            />
          </>
        )
      }
    </DialogFrame>
  );
}

/**
 * Builds the openers that handOffSetting works with. Each one sends an open_dialog request instead
 * of drawing anything, and closing is a separate function, so the order of the two is left to the
 * hand-off.
 */
function createDialogs(
  { requests: { send } }: DialogProps<'settings'>['session'],
  closeSettingsDialog: () => void,
): SettingDialogs {
  const open = (request: DialogRequest) => send({ type: 'open_dialog', request });
  return {
    closeSettingsDialog,
    openThemeDialog: () => open({ dialog: 'theme', parameters: {} }),
    openEditorDialog: () => open({ dialog: 'editor' }),
    openOutputStyleDialog: () => open({ dialog: 'output-style' }),
    // One dialog serves two settings: with fastModelMode set it chooses the fast model, otherwise
    // the vision model.
    openModelDialog: ({ fastModelMode }) =>
      open({
        dialog: 'model',
        parameters: { purpose: fastModelMode ? 'fast' : 'vision', persistScope: undefined },
      }),
  };
}
