/*
 * Shows the problem with the credentials and the path of the user's settings file in a frame that
 * can be scrolled. It changes nothing itself: the text comes from the session's start state, and
 * closing is all that the keys do besides scrolling.
 */
import { sanitizeMultilineForDisplay } from '@tarn-code/core/utils/text/sanitizeText';
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { useStore } from '../../hooks/useStore.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { wrapText } from '../../markdown/wrapText.ts';
import { theme } from '../../themes/semanticColors.ts';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { ScrolledRows } from '../parts/ScrolledRows.tsx';

/** Says what is missing before a model can answer. */
export function CredentialsDialog({
  session,
  width,
  height,
  onClose,
}: DialogProps<'auth'>): ReactNode {
  // Reading through the store hook lets the text follow the state while the dialog is open. A
  // missing problem counts as an empty text, so the wrapping below gets a string either way.
  const { credentialsProblem = '' } = useStore(session.start.state);
  useKeypress(
    key => {
      // Enter and Esc do the same, since there is nothing here to confirm or refuse.
      if (keyMatchers.submit(key) || keyMatchers.escape(key)) onClose();
    },
    { isActive: true },
  );
  return (
    <DialogFrame
      title={t('No model can answer yet')}
      width={width}
      height={height}
      borderColor={theme.status.warning}
      hints={[{ key: 'Enter, Esc', does: t('back to the prompt') }]}
    >
      {room => (
        <ScrolledRows
          rows={[
            ...wrapText(sanitizeMultilineForDisplay(credentialsProblem), room.width),
            t('Settings file: {{path}}', { path: session.starting.settings.user.path }),
          ].map(text => ({ text }))}
          height={room.rows}
          isFocused
        />
      )}
    </DialogFrame>
  );
}
