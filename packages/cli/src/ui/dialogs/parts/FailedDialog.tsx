/*
 * Shows the message of an error in a dialog frame with a red-toned status border, and closes on
 * Escape. The message is made visible, wrapped to the width of the room and handed to
 * ScrolledRows, so one longer than the body can still be read.
 */
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { makeVisible } from '../../../text/visibleText.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { wrapText } from '../../markdown/wrapText.ts';
import { theme } from '../../themes/semanticColors.ts';
import { DialogFrame } from './DialogFrame.tsx';
import { describeKeys } from './keyHints.ts';
import { ScrolledRows } from './ScrolledRows.tsx';

interface FailedDialogProps {
  /**
   * Only its message is shown, not the stack.
   */
  error: Error;
  width: number;
  height: number;
  onClose: () => void;
}

/** Stands in the place of a dialog that could not be loaded or drawn. */
export function FailedDialog({ error, width, height, onClose }: FailedDialogProps): ReactNode {
  // DialogFrame merely names the key in its hints, so the closing itself has to be wired up here.
  useKeypress(
    key => {
      if (keyMatchers.escape(key)) onClose();
    },
    { isActive: true },
  );
  return (
    <DialogFrame
      title={t('Something went wrong while rendering.')}
      width={width}
      height={height}
      borderColor={theme.status.error}
      hints={describeKeys({ escape: 'close' })}
    >
      {room => (
        <ScrolledRows
          rows={wrapText(makeVisible(error.message), room.width, { hard: true }).map(text => ({
            text,
          }))}
          height={room.rows}
          isFocused
        />
      )}
    </DialogFrame>
  );
}
