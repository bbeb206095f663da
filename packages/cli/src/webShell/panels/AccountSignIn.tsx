/*
 * Runs a device sign-in as long as the panel is shown, and draws its code, its success or its
 * failure. An effect starts the flow, keeps its handle for drawing and waits for the end; leaving
 * the panel or trying again aborts that wait. Success can be learned in two ways, from the awaited
 * flow or from the facts of an open session, and whichever comes first is shown.
 */
import { useEffect, useState } from 'preact/hooks';
import { DaemonAuthFlow, type DeviceFlowHandle } from '../../daemonClient/auth/daemonAuthFlow.ts';
import { DEVICE_FLOW_PROVIDERS } from '../../daemonClient/auth/deviceFlowProviders.ts';
import { sanitizeUrl } from '../../daemonClient/rendering/safeLinks.ts';
import { t } from '../../i18n/translate.ts';
import { useShell } from '../app/shell.ts';
import { CopyButton } from '../parts/CopyButton.tsx';
import { describeTrouble } from '../parts/troubles.ts';
import { useWatched } from '../parts/useWatched.ts';
import type { PanelProps } from './panelCatalogue.ts';

/** Signs the daemon in with a code that the user enters on the provider's page. */
export function AccountSignIn({ view }: PanelProps) {
  const shell = useShell();
  const [flow, setFlow] = useState<DeviceFlowHandle>();
  const [state, setState] = useState<'waiting' | 'done' | 'failed'>('waiting');
  const [failure, setFailure] = useState<unknown>();
  // Raising it runs the effect again, whose cleanup first aborts the try before.
  const [tries, setTries] = useState(0);
  const { client } = shell.link;

  // biome-ignore lint/correctness/useExhaustiveDependencies: the count asks for another try.
  useEffect(() => {
    const leaving = new AbortController();
    const signIn = async () => {
      // Without a client's name: another tab, or this one after a reload, then shows the same code.
      const begun = await new DaemonAuthFlow(client).start({
        providerId: DEVICE_FLOW_PROVIDERS[0],
      });
      // The panel may have gone while the flow was being started; its handle must then not be put
      // into the state of a newer try.
      if (leaving.signal.aborted) return;
      setFlow(begun);
      const end = await begun.awaitCompletion({ signal: leaving.signal });
      // Whatever else the flow may end with counts as failed. The conversation hears of the new
      // models after the success is set, so its work does not hold back the message.
      setState(end.status === 'authorized' ? 'done' : 'failed');
      if (end.status === 'authorized') await shell.conversation.noteModelsChanged();
    };
    setState('waiting');
    setFailure(undefined);
    // An abort by the cleanup is no failure to show; other errors are kept, for their text is
    // drawn below.
    signIn().catch(error => leaving.signal.aborted || setFailure(error));
    return () => leaving.abort();
  }, [client, shell, tries]);

  // The daemon tells an open session at once, and asking takes its time.
  const isTold = useWatched(view, () =>
    Object.values(view?.facts.signIns.flows ?? {}).some(
      ({ deviceFlowId, status }) => deviceFlowId === flow?.deviceFlowId && status === 'authorized',
    ),
  );

  // Success is looked at first, so an error that comes after it does not hide it.
  if (state === 'done' || isTold) return <p>{t('You are signed in.')}</p>;
  if (state === 'failed' || failure !== undefined) {
    return (
      <>
        <p class="notice bad" role="alert">
          {failure === undefined ? t('This has not worked.') : describeTrouble(failure).text}
        </p>
        <div class="buttons">
          <button type="button" onClick={() => setTries(tries + 1)}>
            {t('Try again')}
          </button>
        </div>
      </>
    );
  }
  // An address that already holds the code is preferred, and the plain one stands in for it. Until
  // the flow has begun there is neither, and nothing is drawn.
  const { userCode, verificationUri, verificationUriComplete = verificationUri } = flow ?? {};
  if (!userCode || !verificationUriComplete) return null;
  // The sanitizer answers "#" for an address it refuses. The code is still shown then, but without
  // a link.
  const isLink = sanitizeUrl(verificationUriComplete) !== '#';
  return (
    <>
      <p>{t('Open the page of the provider and enter this code there.')}</p>
      <p class="userCode">
        <b>{userCode}</b>
        <CopyButton text={userCode} />
      </p>
      {isLink && (
        <a class="button" href={verificationUriComplete} rel="noreferrer noopener" target="_blank">
          {t('Open the page')}
        </a>
      )}
    </>
  );
}
