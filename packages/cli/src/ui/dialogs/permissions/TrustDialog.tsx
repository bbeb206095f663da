/*
 * Shows the trust options for the target folder of the session, marks the level in effect and
 * applies the one chosen. The trust state is read when the dialog opens and supplies both the mark
 * and the first status line. A successful change is recorded in the session and closes the dialog,
 * while a failed one replaces the status and leaves the dialog open for another try.
 */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { type ReactNode, useState } from 'react';
import { TrustLevel } from '../../../config/trust/trustRules.ts';
import { t } from '../../../i18n/translate.ts';
import { RadioButtonSelect } from '../../components/shared/RadioButtonSelect.tsx';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { DialogFrame, type DialogStatus } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { getTrustOptions } from '../trust/FolderTrustDialog.tsx';
import { changeTrust, getInitialTrustState, type TrustState } from './trustState.ts';

/** Shows whether what the project brings may run, and changes it. */
export function TrustDialog(props: DialogProps<'trust'>): ReactNode {
  const { session, onClose } = props;
  const { config, settings } = session.starting;
  const folder = config.getTargetDir();
  // The function form makes React read the state on the first drawing only, so the mark and the
  // initial index stay put while a change is running.
  const [state] = useState(() => getInitialTrustState(settings, folder));
  const [status, setStatus] = useState<DialogStatus | undefined>(explain(state));
  const choose = async (level: TrustLevel) => {
    try {
      // Recording and closing wait for the change, so a failure skips both and leaves no result
      // behind in the session.
      const text = await changeTrust(session, level);
      session.recordDialogResult('/trust', { type: 'info', text });
      onClose();
    } catch (error) {
      setStatus({ text: getErrorMessage(error), isError: true });
    }
  };
  useKeypress(
    key => {
      if (keyMatchers.escape(key)) onClose();
    },
    { isActive: true },
  );
  const options = getTrustOptions(folder);
  return (
    <DialogFrame
      {...props}
      title={`${t('Do you trust this folder?')} ${folder}`}
      status={status}
      hints={describeKeys({ move: true, choose: true, escape: 'close' })}
    >
      {room => (
        // Not one that is searched: there, "n" finds "everything else" and Enter takes it.
        <RadioButtonSelect
          items={options.map(({ value, label }) => ({
            key: value,
            value,
            // Escape only closes the dialog here.
            label:
              (value === TrustLevel.DO_NOT_TRUST ? t('No') : label) +
              (value === state.currentTrustLevel ? ' ✓' : ''),
          }))}
          initialIndex={options.findIndex(({ value }) => value === state.currentTrustLevel)}
          maxRows={room.rows}
          onSelect={level => void choose(level)}
        />
      )}
    </DialogFrame>
  );
}

/**
 * The editor is asked about first, so its message wins if both flags are set. Trust that is not
 * inherited gives undefined, and the dialog opens without a status.
 */
function explain(state: TrustState): DialogStatus | undefined {
  if (state.isInheritedTrustFromIde) return { text: t('Your editor trusts this folder.') };
  return state.isInheritedTrustFromParent
    ? { text: t('It is trusted because a folder above it is.') }
    : undefined;
}
