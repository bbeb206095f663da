/*
 * Runs a sign-in for as long as the component is mounted and draws its progress as scrolled rows.
 * The effect listens for the notice with the code and address, then starts signIn with an abort
 * signal. Success goes to onSignedIn, while a failure replaces the notice with its message. A
 * clock in state ticks once a second so that the time left is drawn anew.
 */
import { type SignInNotice, tarnOAuth2Events } from '@tarn-code/core/engine/oauth/deviceFlow';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { writeOsc52 } from '../../terminal/clipboardCopy.ts';
import { drawPlainText } from '../mcp/drawServer.ts';
import { ScrolledRows } from '../parts/ScrolledRows.tsx';

interface AccountStepProps {
  width: number;
  height: number;
  signIn: (signal: AbortSignal) => Promise<void>;
  onSignedIn: () => void;
  onBack: () => void;
}

/** Shows the code that the user confirms in a browser. Leaving it ends the sign-in. */
export function AccountStep(props: AccountStepProps): ReactNode {
  const { width, height, onBack } = props;
  const [notice, setNotice] = useState<SignInNotice>();
  const [message, setMessage] = useState('');
  const [now, setNow] = useState(Date.now);
  // The effect runs once per mount, so it would otherwise hold the callbacks of the first render.
  // Through this ref it calls the newest ones.
  const latest = useRef(props);
  latest.current = props;

  useEffect(() => {
    const abort = new AbortController();
    const onNotice = (news: SignInNotice) => {
      // It may have been asked for just before the user left.
      if (abort.signal.aborted) tarnOAuth2Events.emit('auth-cancel');
      else setNotice(news);
    };
    // The listener has to be in place before signIn is called, or a notice sent early would be
    // lost.
    tarnOAuth2Events.on('auth-uri', onNotice);
    const timer = setInterval(() => setNow(Date.now()), 1_000);
    latest.current
      .signIn(abort.signal)
      .then(
        () => {
          if (!abort.signal.aborted) latest.current.onSignedIn();
        },
        error => {
          // Without a notice the code and the countdown vanish, and since a message is set, the
          // line about asking does not return: the error stands alone.
          setNotice(undefined);
          setMessage(getErrorMessage(error));
        },
      )
      .finally(() => tarnOAuth2Events.off('auth-uri', onNotice));
    // The abort comes first, so a sign-in that still succeeds afterwards finds the signal aborted
    // and does not call onSignedIn.
    return () => {
      abort.abort();
      clearInterval(timer);
      tarnOAuth2Events.emit('auth-cancel');
    };
  }, []);

  useKeypress(
    key => {
      if (keyMatchers.escape(key)) onBack();
      else if (key.sequence === 'c' && notice) {
        const isCopied = writeOsc52(notice.verification_uri_complete);
        setMessage(isCopied ? t('The address is copied.') : t('The address could not be copied.'));
      }
    },
    { isActive: true },
  );
  const lines = notice
    ? [
        t('Code: {{code}}', { code: notice.user_code }),
        t('Confirm it on this page (c copies the address):'),
        notice.verification_uri_complete,
        t('Time left: {{time}}', { time: formatTimeLeft(notice.expires_at - now) }),
      ]
    : message
      ? []
      : [t('Asking where to sign in…')];
  return (
    <ScrolledRows
      rows={[...(message ? [message] : []), ...lines].flatMap(text => drawPlainText(text, width))}
      height={height}
      isFocused
    />
  );
}

function formatTimeLeft(ms: number): string {
  // A time that has run out stays at 0:00 instead of turning negative. For 125,400 ms this gives
  // 125 seconds, shown as 2:05.
  const seconds = Math.max(0, Math.round(ms / 1_000));
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}
