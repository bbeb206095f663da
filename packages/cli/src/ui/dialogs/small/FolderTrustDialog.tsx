/*
 * Asks how far a folder is to be trusted and hands the answer to the caller; nothing is stored
 * here. An answer, by list or by Esc, goes to onAnswer as a TrustLevel, while the keys for
 * interrupt and end of input go to onLeave and give no level at all.
 */
import path from 'node:path';
import { Text } from 'ink';
import type { ReactNode } from 'react';
import { TrustLevel } from '../../../config/trust/trustRules.ts';
import { t } from '../../../i18n/translate.ts';
import { Frame } from '../../components/shared/Frame.tsx';
import { RadioButtonSelect } from '../../components/shared/RadioButtonSelect.tsx';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { makeVisibleLine } from '../../text/visibleText.ts';
import { theme } from '../../themes/semanticColors.ts';

interface FolderTrustDialogProps {
  folder: string;
  width: number;
  onAnswer: (level: TrustLevel) => void;
  /** The user wants to get away from here. */
  onLeave: () => void;
}

/** Asked before anything of the project counts. */
export function FolderTrustDialog({
  folder,
  width,
  onAnswer,
  onLeave,
}: FolderTrustDialogProps): ReactNode {
  useKeypress(
    key => {
      // Leaving is kept apart from refusing: Esc gives the same answer as the "No" row, whereas
      // these two keys answer nothing.
      if (keyMatchers.interrupt(key) || keyMatchers.endOfInput(key)) onLeave();
      else if (keyMatchers.escape(key)) onAnswer(TrustLevel.DO_NOT_TRUST);
    },
    { isActive: true },
  );
  // Names the folder above, which the second option would cover: for /work/tools/app that is
  // "tools". For /app the parent is the root, whose base name is empty, so the whole path "/" is
  // shown instead.
  const parent = path.basename(path.dirname(folder)) || path.dirname(folder);
  const options = [
    { value: TrustLevel.TRUST, label: t('Yes, trust this folder') },
    {
      value: TrustLevel.TRUST_SIBLINGS,
      label: t('Yes, and everything else in "{{folder}}"', { folder: makeVisibleLine(parent) }),
    },
    { value: TrustLevel.DO_NOT_TRUST, label: t('No (esc)') },
  ];
  return (
    <Frame width={width} borderColor={theme.status.warning} gap={1}>
      <Text bold>{t('Do you trust this folder?')}</Text>
      <Text>{makeVisibleLine(folder)}</Text>
      <Text color={theme.text.secondary}>
        {t(
          'A trusted project may bring settings, hooks and tool servers, which run programs on your machine. Without trust nothing of that runs.',
        )}
      </Text>
      <RadioButtonSelect
        items={options.map(option => ({ key: option.value, ...option }))}
        onSelect={onAnswer}
      />
    </Frame>
  );
}
