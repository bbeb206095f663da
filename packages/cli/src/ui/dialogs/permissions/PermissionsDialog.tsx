/*
 * Lists the permission rules or the workspace folders of the chosen tab, and lets the user add or
 * remove entries. The view state decides what is drawn: the list, a form for a new entry, or a
 * confirmation for the chosen row. Forms and confirmations lead back to the list by one of two
 * ways: open clears old messages, while change runs the edit and leaves its outcome as the status.
 * Rows are built from config and settings while drawing, so no copy of them has to be kept in
 * step.
 */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { type ReactNode, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import {
  addPermissionRule,
  deletePermissionRule,
  listPermissionRules,
  type RuleRow,
} from '../../../slashCommands/shared/permissionRules.ts';
import {
  addWorkspaceDirectory,
  removeWorkspaceDirectory,
  validateWorkspaceDirectory,
} from '../../../slashCommands/shared/workspaceDirectories.ts';
import { ConfirmStep } from '../parts/ConfirmStep.tsx';
import { DialogFrame, type DialogStatus } from '../parts/DialogFrame.tsx';
import { DialogTabs } from '../parts/DialogTabs.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { LineField } from '../parts/LineField.tsx';
import { SearchList } from '../parts/SearchList.tsx';
import type { SearchRow } from '../parts/searchRows.ts';
import { AddRuleSteps } from './AddRuleSteps.tsx';
import { describeRule, getFooterHints, getTabs, type PermissionTab } from './ruleDescriptions.ts';

/** What Return opens for a row. */
type View = 'list' | 'add' | { rule: RuleRow } | { directory: string };

/** The rules by which the agent asks, and the folders that it may work in. */
export function PermissionsDialog(props: DialogProps<'permissions'>): ReactNode {
  const { session, parameters, onClose } = props;
  const { config, settings } = session.starting;
  const [tab, setTab] = useState<PermissionTab>(parameters.tab);
  const [view, setView] = useState<View>('list');
  // Only the frame of the list is given this, so a result becomes visible once the view is back at
  // 'list'.
  const [status, setStatus] = useState<DialogStatus>();
  const [fieldError, setFieldError] = useState<string>();
  const directories = config.getWorkspaceContext().getDirectories();

  /** Shows what has become of a change, and the list as it is then. */
  const change = async (work: () => string | Promise<string>) => {
    try {
      setStatus({ text: await work() });
    } catch (error) {
      setStatus({ text: getErrorMessage(error), isError: true });
    }
    // Runs after a failure too, so the message stands above the list, and this redraw reads the
    // rows again. Calling open here instead would wipe the status that was just set.
    setView('list');
  };
  // Clears both messages first, so that neither the result of an earlier change nor an old field
  // error shows up in the next view.
  const open = (next: View) => {
    setStatus(undefined);
    setFieldError(undefined);
    setView(next);
  };

  if (view === 'list') {
    const tabs = getTabs();
    // Apart from 'workspace', the id of a tab is also the type of the rules it shows, which is why
    // the two are compared directly.
    const rows: Array<SearchRow<View>> =
      tab === 'workspace'
        ? directories.map(directory => toDirectoryRow(directory, config.getWorkspaceContext()))
        : listPermissionRules(config, settings)
            .filter(({ type }) => type === tab)
            .map(toRuleRow);
    const label = tab === 'workspace' ? t('Add a folder') : t('Add a rule');
    const description = tabs.find(({ id }) => id === tab)?.description;
    // The list is keyed by tab, so React mounts a new one on each switch and drops what the old
    // one held. One row of the room goes to the tabs. The row for adding carries the view 'add' as
    // its value, just as the others carry theirs, so onSelect can be open itself.
    return (
      <DialogFrame {...props} title={t('Permissions')} status={status} hints={getFooterHints()}>
        {room => (
          <>
            <DialogTabs
              tabs={tabs}
              active={tab}
              width={room.width}
              title={t('Permissions:')}
              hint={t('(←/→ or tab to cycle)')}
              onChange={next => {
                setStatus(undefined);
                setTab(next);
              }}
            />
            <SearchList
              key={tab}
              width={room.width}
              height={Math.max(1, room.rows - 1)}
              rows={[{ key: '+', value: 'add', label, description }, ...rows]}
              onSelect={open}
              onEscape={onClose}
            />
          </>
        )}
      </DialogFrame>
    );
  }

  if (view === 'add') {
    // The tab stays as it was while a form is open, so it still tells what is being added, and for
    // a rule also its type.
    const isFolder = tab === 'workspace';
    return (
      <DialogFrame
        {...props}
        title={isFolder ? t('Add a folder') : `${t('Add a rule')}: ${findLabel(tab)}`}
      >
        {room =>
          isFolder ? (
            <LineField
              width={room.width}
              placeholder="../other-project"
              error={fieldError}
              onChange={() => setFieldError(undefined)}
              onSubmit={text => {
                const check = validateWorkspaceDirectory(text, directories, config.getTargetDir());
                // A refused text leaves the field open. An empty message is turned into undefined:
                // the text is refused all the same, but no error is shown.
                if ('error' in check) return setFieldError(check.error || undefined);
                void change(() => {
                  // Stores the resolved path from the check, not the text as typed. The message
                  // depends on isSaved, because the folder may count for this session only.
                  const { isSaved } = addWorkspaceDirectory(config, settings, check.resolved);
                  return isSaved ? t('Saved in Project settings') : t('Added for this session.');
                });
              }}
              onEscape={() => open('list')}
            />
          ) : (
            <AddRuleSteps
              type={tab}
              width={room.width}
              height={room.rows}
              toolNames={config.getToolRegistry()?.getAllToolNames() ?? []}
              hasProjectSettings={settings.isTrusted && settings.workspaceSettingsActive}
              onAdd={(rule, scope) =>
                void change(async () => {
                  // Awaited so that the success message appears only after the rule is stored, and
                  // a failure reaches the catch in change.
                  await addPermissionRule(config, settings, rule, tab, scope);
                  return scope === 'project'
                    ? t('Saved in Project settings')
                    : t('Saved in User settings');
                })
              }
              onBack={() => open('list')}
            />
          )
        }
      </DialogFrame>
    );
  }

  // The views 'list' and 'add' have returned by now, so view is an object here, and its one
  // property tells a rule from a folder.
  const isRule = 'rule' in view;
  // Serves both as the text of the question and as the argument that names what to remove.
  const name = isRule ? view.rule.raw : view.directory;
  return (
    <DialogFrame {...props} title={isRule ? t('Delete a rule') : t('Remove a folder')}>
      {room => (
        <ConfirmStep
          width={room.width}
          height={room.rows}
          question={
            isRule
              ? `${name}\n${describeRule(name)}`
              : t('The agent has to ask again before it works in {{folder}}.', { folder: name })
          }
          yesLabel={isRule ? t('Delete it') : t('Remove it')}
          onAnswer={isConfirmed => {
            if (!isConfirmed) return open('list');
            void change(() => {
              if (isRule) deletePermissionRule(config, settings, name, view.rule.type);
              else removeWorkspaceDirectory(config, settings, name);
              return isRule ? t('The rule is deleted.') : t('The folder is removed.');
            });
          }}
        />
      )}
    </DialogFrame>
  );
}

/**
 * Falls back to the id itself when no tab matches, so the title is never left without a name.
 */
function findLabel(tab: PermissionTab): string {
  return getTabs().find(({ id }) => id === tab)?.label ?? tab;
}

/**
 * Rules from the session or the administrator get a disabledReason and so can't be chosen for
 * deletion; those from settings get none. The source is part of the key, so the same text from two
 * sources, say "session/Bash(git *)" and "settings/Bash(git *)", gives two distinct rows.
 */
function toRuleRow(rule: RuleRow): SearchRow<View> {
  const { raw, source, isSetAside } = rule;
  const reasons = {
    session: t('Until the end of this session'),
    administrator: t('Fixed by your administrator'),
    settings: undefined,
  };
  const note = isSetAside ? `${t('Set aside in mode auto')} · ` : '';
  return {
    key: `${source}/${raw}`,
    value: { rule },
    label: raw,
    description: note + describeRule(raw),
    ...(reasons[source] && { disabledReason: reasons[source] }),
  };
}

/**
 * The initial directory is listed like the others, but its disabledReason keeps it from being
 * opened for removal.
 */
function toDirectoryRow(
  directory: string,
  workspace: { isInitialDirectory: (directory: string) => boolean },
): SearchRow<View> {
  return {
    key: directory,
    value: { directory },
    label: directory,
    ...(workspace.isInitialDirectory(directory) && {
      disabledReason: t('The folder of this session'),
    }),
  };
}
