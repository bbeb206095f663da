/*
 * Runs the sign-in to one tool server while the step is mounted, and shows how it goes. The effect
 * starts `authenticateMcpServer` with an emitter of its own, whose events fill `url` and
 * `messages`. Success calls `onSignedIn`, and a failure becomes one more message. Escape only
 * calls `onBack`; the sign-in itself is aborted by the effect's cleanup, once the step is
 * unmounted.
 */
import { EventEmitter } from 'node:events';
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import {
  authenticateMcpServer,
  type McpOAuthEvents,
  OAUTH_AUTH_URL_EVENT,
  OAUTH_DISPLAY_MESSAGE_EVENT,
} from '@tarn-code/core/mcp/oauth/authenticateServer';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { writeOsc52 } from '../../terminal/clipboardCopy.ts';
import { ScrolledRows } from '../parts/ScrolledRows.tsx';
import { drawPlainText } from './drawServer.ts';

interface SignInStepProps {
  name: string;
  server: MCPServerConfig;
  width: number;
  height: number;
  onSignedIn: () => void;
  onBack: () => void;
}

/** Waits for the browser. Leaving it ends the sign-in. */
export function SignInStep(props: SignInStepProps): ReactNode {
  const { name, width, height, onBack } = props;
  const [url, setUrl] = useState('');
  const [messages, setMessages] = useState<readonly string[]>([]);
  // Holds the newest props, so that the effect can use `server` and `onSignedIn` without depending
  // on them. As dependencies they would abort and restart the sign-in whenever they are made anew.
  const latest = useRef(props);
  latest.current = props;

  useEffect(() => {
    const abort = new AbortController();
    const emitter = new EventEmitter<McpOAuthEvents>();
    const say = (text: string) => setMessages(before => [...before, text]);
    emitter.on(OAUTH_AUTH_URL_EVENT, setUrl);
    emitter.on(OAUTH_DISPLAY_MESSAGE_EVENT, say);
    authenticateMcpServer(name, latest.current.server, emitter, abort.signal).then(
      () => latest.current.onSignedIn(),
      error => {
        // After an abort, a rejection is just the result of leaving, so it is not shown.
        if (!abort.signal.aborted) say(getErrorMessage(error));
      },
    );
    return () => abort.abort();
    // The list of servers is made anew whenever one changes; the sign-in goes on.
  }, [name]);

  useKeypress(
    key => {
      if (keyMatchers.escape(key)) onBack();
      else if (key.sequence === 'c' && url) {
        const isCopied = writeOsc52(url);
        const text = isCopied ? t('The address is copied.') : t('The address could not be copied.');
        // Replaces the earlier messages where `say` would append, so pressing c repeatedly does
        // not push the address down.
        setMessages([text]);
      }
    },
    { isActive: true },
  );
  const intro = url
    ? t('Sign in on the page that opens in your browser, or open this address (c copies it):')
    : t('Asking the server where to sign in…');
  return (
    <ScrolledRows
      rows={[...messages, intro, url].flatMap(text => (text ? drawPlainText(text, width) : []))}
      height={height}
      isFocused
    />
  );
}
