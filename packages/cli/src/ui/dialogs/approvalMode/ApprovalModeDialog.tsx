/*
 * Lists the approval modes, starting at the current one, and applies the one that the user picks.
 * The pick goes through changeApprovalMode; once that has succeeded, the session's
 * autoApproveOnModeChange is called and the dialog closes. If the change fails, the dialog stays
 * open with the error above the list, and the user can pick again. Escape closes it without a
 * change.
 */
import { APPROVAL_MODES, type ApprovalMode } from '@tarn-code/core/config/approvalMode';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { type ReactNode, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import {
  formatApprovalModeDescription,
  formatApprovalModeName,
} from '../../../slashCommands/settings/approvalModeTexts.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { changeApprovalMode } from '../../prompt/changeApprovalMode.ts';
import { Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { DescriptiveRadioButtonSelect } from '../parts/DescriptiveRadioButtonSelect.tsx';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';

/** Chooses how much the agent may do without asking. */
export function ApprovalModeDialog({
  session,
  width,
  height,
  onClose,
}: DialogProps<'approval-mode'>): ReactNode {
  const { config } = session.starting;
  // Undefined as long as no change has failed. The message takes one row, which is taken off the
  // list: of 10 rows, 9 are left for the modes.
  const [refusal, setRefusal] = useState<string>();
  const choose = async (mode: ApprovalMode) => {
    try {
      // Awaited before the next two steps, so that a refused change neither approves a waiting
      // call nor closes the dialog.
      await changeApprovalMode(config, mode, session.history.addItem);
      // Not awaited: the dialog closes without waiting for what this call still has to do.
      void session.autoApproveOnModeChange();
      onClose();
    } catch (error) {
      setRefusal(getErrorMessage(error));
    }
  };
  useKeypress(
    key => {
      if (keyMatchers.escape(key)) onClose();
    },
    { isActive: true },
  );
  const hints = describeKeys({ move: true, choose: true, escape: 'close' });
  return (
    <DialogFrame title={t('Approval mode')} width={width} height={height} hints={hints}>
      {room => (
        <>
          {refusal !== undefined && (
            <Text color={theme.status.error} wrap="truncate">
              {refusal}
            </Text>
          )}
          <DescriptiveRadioButtonSelect
            items={APPROVAL_MODES.map(mode => ({
              key: mode,
              value: mode,
              title: formatApprovalModeName(mode),
              description: formatApprovalModeDescription(mode),
            }))}
            initialIndex={APPROVAL_MODES.indexOf(config.getApprovalMode())}
            maxRows={room.rows - (refusal === undefined ? 0 : 1)}
            onSelect={mode => void choose(mode)}
          />
        </>
      )}
    </DialogFrame>
  );
}
