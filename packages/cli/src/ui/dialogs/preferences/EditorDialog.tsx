/*
 * Turns the known editors into rows for `ScopedChoice`, which gets the setting's key along with
 * them. The merged settings decide which row is marked as current, and editors that can't be used
 * stay in the list with a reason.
 */
import { EDITOR_DISPLAY_NAMES } from '@tarn-code/core/ide/externalEditors';
import { type ReactNode, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { EditorSettingsManager } from '../../editors/editorSettingsManager.ts';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { ScopedChoice } from '../settings/ScopedChoice.tsx';

/** Chooses the editor that opens files and long prompts. */
export function EditorDialog(props: DialogProps<'editor'>): ReactNode {
  const { settings } = props.session.starting;
  // The function form builds the list on the first drawing only, so later drawings don't look for
  // editors again.
  const [editors] = useState(() => new EditorSettingsManager().getAvailableEditorDisplays());
  const inUse = settings.merged.general?.preferredEditor ?? '';
  return (
    <ScopedChoice
      {...props}
      title={t('Preferred editor')}
      settingKey="general.preferredEditor"
      rows={editors.map(({ name, type, disabled }) => {
        const value = type === 'not_set' ? '' : type;
        const label = type === 'not_set' ? t('None') : EDITOR_DISPLAY_NAMES[type];
        // The reason is read from the end of the display name, so this text must match what the
        // settings manager appends. A disabled editor without that ending is put down to the
        // sandbox.
        const isInstalled = !name.endsWith('(Not installed)');
        return {
          key: type,
          value,
          label,
          isCurrent: value === inUse,
          ...(disabled && {
            disabledReason: isInstalled ? t('Not available in sandbox') : t('Not installed'),
          }),
        };
      })}
    />
  );
}
