/*
 * Shows the facts about an extension above a menu of actions and reports the chosen action to the
 * parent, which carries it out. The facts are joined, passed through makeVisible, wrapped to the
 * width and scrolled, while the menu keeps its place below.
 */
import type { ExtensionRecord } from '@tarn-code/core/extensions/extensionRecord';
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { makeVisible } from '../../../text/visibleText.ts';
import { RadioButtonSelect } from '../../components/shared/RadioButtonSelect.tsx';
import { wrapText } from '../../markdown/wrapText.ts';
import { ScrolledRows } from '../parts/ScrolledRows.tsx';
import { componentSummary, getScopeLabel } from './extensionActions.ts';

/**
 * A new member needs a row in the menu below and a case in act of ManagerView, whose default
 * branch passes the rest on as a scope.
 */
export type DetailAction = 'toggle' | 'user' | 'workspace' | 'update' | 'uninstall';

interface ExtensionDetailProps {
  extension: ExtensionRecord;
  width: number;
  height: number;
  onAction: (action: DetailAction) => void;
}

/** One extension, and what can be done with it. */
export function ExtensionDetail(props: ExtensionDetailProps): ReactNode {
  const { extension, width, height, onAction } = props;
  const { version = '', config, installMetadata, path, isActive } = extension;
  // The path stands in when no source is recorded. With a plugin name the two are joined, as in
  // "owner/repo:tools".
  const { source = path, pluginName } = installMetadata ?? {};
  const text = [
    [version, componentSummary(extension)].filter(Boolean).join(' · '),
    config.description ?? '',
    [source, pluginName].filter(Boolean).join(':'),
  ];
  // Empty parts are left out before joining, so a missing description leaves no blank row.
  const rows = wrapText(makeVisible(text.filter(Boolean).join('\n')), width, { hard: true });
  // The number of actions is taken off the height of the text: 20 rows leave 15 for it, and at
  // least one stays.
  const actions: Array<{ value: DetailAction; label: string }> = [
    { value: 'toggle', label: isActive ? t('Disable') : t('Enable') },
    { value: 'user', label: `${t('Use it in')}: ${getScopeLabel('user')}` },
    { value: 'workspace', label: `${t('Use it in')}: ${getScopeLabel('workspace')}` },
    { value: 'update', label: t('Update') },
    { value: 'uninstall', label: t('Uninstall') },
  ];
  return (
    <>
      <ScrolledRows
        rows={rows.map(row => ({ text: row }))}
        height={Math.max(1, height - actions.length)}
        isFocused
      />
      <RadioButtonSelect
        items={actions.map(action => ({ ...action, key: action.value }))}
        maxRows={Math.max(1, height - 1)}
        onSelect={onAction}
        leavesPageKeys
      />
    </>
  );
}
