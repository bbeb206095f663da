/*
 * Asks for a new name in a dialog, whose form refuses to submit while the required field is empty.
 */
import { useState } from 'preact/hooks';
import { t } from '../../i18n/translate.ts';
import { Dialog } from './Dialog.tsx';

interface Props {
  name: string;
  onRename: (name: string) => Promise<unknown>;
  onClose: () => void;
}

export function RenameDialog({ name, onRename, onClose }: Props) {
  // `name` is only the start: if it changes while the dialog is open, what was typed stays.
  const [text, setText] = useState(name);
  return (
    <Dialog
      title={t('Rename')}
      action={t('Save')}
      onConfirm={() => onRename(text.trim())}
      onClose={onClose}
    >
      <input
        type="text"
        aria-label={t('Name')}
        required
        value={text}
        onInput={event => setText(event.currentTarget.value)}
      />
    </Dialog>
  );
}
