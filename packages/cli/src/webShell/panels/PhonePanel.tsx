/*
 * Switches access from a phone on and off and shows the code to scan while it is on. The daemon's
 * answer alone decides which half is drawn: without a url the networks to choose from, with one
 * the code, the address and the button to disconnect. Both actions go through one helper that
 * loads the state again afterwards, so the panel changes sides only when the daemon reports it.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readText } from '@tarn-code/core/utils/json/members';
import { useCallback, useState } from 'preact/hooks';
import { t } from '../../i18n/translate.ts';
import { useShell } from '../app/shell.ts';
import { CopyButton } from '../parts/CopyButton.tsx';
import { describeTrouble } from '../parts/troubles.ts';
import { useLoaded } from '../parts/useLoaded.ts';
import { ScanCode } from './ScanCode.tsx';

/** Lets a phone in the same network in, by a code that it scans, and shuts it out again. */
export function PhonePanel() {
  const { client } = useShell().link;
  const { value, failure, reload } = useLoaded(useCallback(() => client.localControl(), [client]));
  const [trouble, setTrouble] = useState<unknown>();
  // Clears the last trouble, then waits for a request that has already begun. The reload follows
  // failure as well, since the state may not be what the panel still shows.
  const change = (request: Promise<unknown>) => {
    setTrouble(undefined);
    request.catch(setTrouble).finally(reload);
  };
  if (!value) {
    return failure === undefined ? null : <p class="notice bad">{describeTrouble(failure).text}</p>;
  }
  // The url goes whole to the copy button, while the text on the page ends before the first "#":
  // "/a#b" is shown as "/a". The code has a text of its own, and without it only the address is
  // drawn.
  const [url, code] = [readText(value, 'url'), readText(value, 'qrText')];
  // An answer without a list of interfaces is treated like an empty one, which leads to the
  // sentence that there is no such network and to no buttons.
  const networks = Array.isArray(value['interfaces']) ? value['interfaces'].filter(isRecord) : [];
  // The path of the page that is open now goes along with the request, without its query and
  // fragment.
  const target = location.pathname;
  return (
    <div class="phone">
      {trouble !== undefined && (
        <p class="notice bad" role="alert">
          {describeTrouble(trouble).text}
        </p>
      )}
      {url === undefined ? (
        <>
          <p>{t('Go on from your phone, in the same network. It gets a code of its own.')}</p>
          {networks.length === 0 && <p class="soft">{t('This machine is in no such network.')}</p>}
          <div class="buttons">
            {networks.map(network => {
              // Serves as the key, as the argument of the request and, where there are several
              // networks, as the part of the label that tells the buttons apart.
              const address = readText(network, 'address') ?? '';
              return (
                <button
                  key={address}
                  type="button"
                  class="main"
                  onClick={() => change(client.enableLocalControl({ address, target }))}
                >
                  {networks.length === 1
                    ? t('Let a phone in')
                    : t('Let a phone in through {{address}}', { address })}
                </button>
              );
            })}
          </div>
        </>
      ) : (
        <>
          <p>{t('Scan this with the camera of your phone.')}</p>
          {code && <ScanCode text={code} label={t('A code that leads the phone to this page')} />}
          <p class="address">
            <span>{url.replace(/#.*/, '')}</span>
            <CopyButton text={url} />
          </p>
          <div class="buttons">
            <button type="button" onClick={() => change(client.disableLocalControl())}>
              {t('Disconnect')}
            </button>
          </div>
        </>
      )}
    </div>
  );
}
