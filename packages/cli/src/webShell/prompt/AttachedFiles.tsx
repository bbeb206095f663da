/*
 * Lists the attached files, each with a button to remove it. It keeps no state: the owner gets a
 * new list through `onChange` and must hand it back as `files`.
 */
import { t } from '../../i18n/translate.ts';
import { Icon } from '../parts/Icon.tsx';
import { IconButton } from '../parts/IconButton.tsx';
import type { Attached } from './attachments.ts';

interface Props {
  files: readonly Attached[];
  onChange: (files: readonly Attached[]) => void;
}

export function AttachedFiles({ files, onChange }: Props) {
  if (files.length === 0) return null;
  // The name is the key, so it must be unique in the list, while removal goes by the object
  // itself.
  return (
    <ul class="attached">
      {files.map(file => (
        <li key={file.name}>
          {file.preview ? <img src={file.preview} alt="" /> : <Icon name="read" />}
          <span>{file.name}</span>
          <IconButton
            icon="close"
            label={t('Remove {{name}}', { name: file.name })}
            onClick={() => onChange(files.filter(each => each !== file))}
          />
        </li>
      ))}
    </ul>
  );
}
