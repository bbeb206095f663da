import { refreshMemoryInstruction } from '@tarn-code/core/memory/store/memoryRefresh';
import { getErrorMessage, hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { sanitizeMultilineForDisplay } from '@tarn-code/core/utils/text/sanitizeText';
import { type ReactNode, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { useLaunchEditor } from '../../editors/useLaunchEditor.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { wrapText } from '../../markdown/wrapText.ts';
import { DescriptiveRadioButtonSelect } from '../parts/DescriptiveRadioButtonSelect.tsx';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { ScrolledRows } from '../parts/ScrolledRows.tsx';
import { getMemoryItems, type MemoryItem, openMemory } from './memoryItems.ts';

/** Opens what is remembered, of the user or of the project. */
export function MemoryDialog({
  session,
  width,
  height,
  onClose,
}: DialogProps<'memory'>): ReactNode {
  const { config, settings } = session.starting;
  /** Where it lies, for somebody who has to go there himself, and why. */
  const [failure, setFailure] = useState<string>();
  const launchEditor = useLaunchEditor(settings, session.terminal);
  const open = async (item: MemoryItem) => {
    try {
      await openMemory(item, config.getProjectRoot(), launchEditor);
      if (item.action === 'file') await refreshMemoryInstruction(config);
      onClose();
    } catch (error) {
      setFailure(`${item.path}\n\n${describeProblem(item, error)}`);
    }
  };
  useKeypress(
    key => {
      if (!keyMatchers.escape(key)) return;
      if (failure) setFailure(undefined);
      else onClose();
    },
    { isActive: true },
  );
  const hints = failure
    ? describeKeys({ escape: 'back' })
    : describeKeys({ move: true, choose: t('opens'), escape: 'close' });
  return (
    <DialogFrame title={t('Memory')} width={width} height={height} hints={hints}>
      {room =>
        failure ? (
          <ScrolledRows
            rows={wrapText(sanitizeMultilineForDisplay(failure), room.width).map(text => ({
              text,
            }))}
            height={room.rows}
            isFocused
          />
        ) : (
          <DescriptiveRadioButtonSelect
            items={getMemoryItems(config).map(item => ({
              key: item.value,
              value: item,
              title: item.label,
              description: item.description,
            }))}
            maxRows={room.rows}
            onSelect={item => void open(item)}
          />
        )
      }
    </DialogFrame>
  );
}

function describeProblem({ action }: MemoryItem, error: unknown): string {
  if (action === 'folder' && hasErrorCode(error, 'ENOENT')) {
    return t('There is no file browser here that could open the folder.');
  }
  return getErrorMessage(error);
}
