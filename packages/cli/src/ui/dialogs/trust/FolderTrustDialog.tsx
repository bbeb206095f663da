import path from 'node:path';
import type { ReactNode } from 'react';
import { TrustLevel } from '../../../config/trust/trustRules.ts';
import { t } from '../../../i18n/translate.ts';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import { RadioButtonSelect } from '../../components/shared/RadioButtonSelect.tsx';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { wrapText } from '../../markdown/wrapText.ts';
import { theme } from '../../themes/semanticColors.ts';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import { ScrolledRows } from '../parts/ScrolledRows.tsx';

interface FolderTrustDialogProps {
  folder: string;
  width: number;
  /** All rows that it may take. */
  height: number;
  onAnswer: (level: TrustLevel) => void;
  /** The user wants to get away from here. */
  onLeave: () => void;
}

/** Asked before anything of the project counts. */
export function FolderTrustDialog({
  folder,
  width,
  height,
  onAnswer,
  onLeave,
}: FolderTrustDialogProps): ReactNode {
  useKeypress(
    key => {
      if (keyMatchers.interrupt(key) || keyMatchers.endOfInput(key)) onLeave();
      else if (keyMatchers.escape(key)) onAnswer(TrustLevel.DO_NOT_TRUST);
    },
    { isActive: true },
  );
  const parent = path.basename(path.dirname(folder)) || path.dirname(folder);
  const options = [
    { value: TrustLevel.TRUST, label: t('Yes, trust this folder') },
    {
      value: TrustLevel.TRUST_SIBLINGS,
      label: t('Yes, and everything else in "{{folder}}"', { folder: makeVisibleLine(parent) }),
    },
    { value: TrustLevel.DO_NOT_TRUST, label: t('No (esc)') },
  ];
  const explanation = t(
    'A trusted project may bring settings, hooks and tool servers, which run programs on your machine. Without trust nothing of that runs.',
  );
  return (
    <DialogFrame
      title={t('Do you trust this folder?')}
      width={width}
      height={height}
      borderColor={theme.status.warning}
      minBodyRows={options.length + 3}
    >
      {room => (
        <>
          <ScrolledRows
            rows={[makeVisibleLine(folder), ...wrapText(explanation, room.width)]
              .flatMap(text => wrapText(text, room.width, { hard: true }))
              .map(text => ({ text }))}
            height={Math.max(1, room.rows - options.length)}
            isFocused
          />
          <RadioButtonSelect
            items={options.map(option => ({ key: option.value, ...option }))}
            onSelect={onAnswer}
            leavesPageKeys
          />
        </>
      )}
    </DialogFrame>
  );
}
