/*
 * Draws what a spoken call needs and changes it through the daemon: the switch, the key and the
 * companion program. It keeps no copy of these settings; what is shown comes from the two records
 * handed in, and each change goes up as a promise for the panel to follow. The one state of its
 * own is whether the key dialog is open. The key itself is not shown, just whether there is one.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readText } from '@tarn-code/core/utils/json/members';
import { useRef, useState } from 'preact/hooks';
import { t } from '../../i18n/translate.ts';
import { useShell } from '../app/shell.ts';
import { Dialog } from '../parts/Dialog.tsx';
import { IconButton } from '../parts/IconButton.tsx';
import { Switch } from '../parts/Switch.tsx';

type Answer = Readonly<Record<string, unknown>>;

interface Props {
  /**
   * This one tells of the settings and the installation, while "live" tells of the running
   * service, from which the connected host is read.
   */
  setup: Answer;
  live: Answer;
  onChange: (request: Promise<unknown>) => void;
}

/** The switch, the key and the companion program. */
export function CallSetup({ setup, live, onChange }: Props) {
  const { client } = useShell().link;
  const [isTyping, setTyping] = useState(false);
  const hasKey = setup['hasApiKey'] === true;
  return (
    <section>
      <h3>{t('What it needs')}</h3>
      <Switch
        label={t('Spoken calls')}
        hint={t('What you say goes to the realtime service while a call lasts.')}
        isOn={setup['enabled'] === true}
        onChange={enabled => onChange(client.changeLiveSetup({ enabled }))}
      />
      <ul class="things">
        <li>
          <span class="title">
            {t('Key')}
            <small>{hasKey ? t('It is saved.') : t('It is missing.')}</small>
          </span>
          <button type="button" class="quiet" onClick={() => setTyping(true)}>
            {hasKey ? t('Replace') : t('Enter a key')}
          </button>
          {hasKey && (
            <IconButton
              icon="trash"
              label={t('Remove {{name}}', { name: t('Key') })}
              onClick={() => onChange(client.changeLiveSetup({ apiKey: { operation: 'clear' } }))}
            />
          )}
        </li>
        <Companion installation={setup['installation']} host={live['host']} onChange={onChange} />
      </ul>
      {isTyping && (
        <KeyDialog
          onClose={() => setTyping(false)}
          onSave={value => {
            // One request goes two ways. The panel gets a copy that cannot fail, so it loads anew
            // without showing the error a second time; the dialog gets the request itself and with
            // it the error.
            const saved = client.changeLiveSetup({ apiKey: { operation: 'replace', value } });
            // The dialog says itself what is wrong with the key.
            onChange(saved.catch(() => {}));
            return saved;
          }}
        />
      )}
    </section>
  );
}

interface CompanionProps {
  installation: unknown;
  /** While it is connected. */
  host: unknown;
  onChange: (request: Promise<unknown>) => void;
}

/**
 * A connected host outweighs whatever the installation says, and then needs no button. While the
 * program is downloaded or unpacked there is none either, so a second installation cannot be
 * started from here.
 */
function Companion({ installation, host, onChange }: CompanionProps) {
  const { client } = useShell().link;
  // An unreadable state becomes empty, which is treated like a missing program: the button offers
  // to install it.
  const state = readText(installation, 'state') ?? '';
  const isWorking = state === 'downloading' || state === 'unpacking';
  return (
    <li>
      <span class="title">
        Tarn Live Host
        <small>{isRecord(host) ? t('It is connected.') : describeInstallation(installation)}</small>
      </span>
      {!isRecord(host) && !isWorking && (
        <button
          type="button"
          class="quiet"
          onClick={() =>
            onChange(state === 'installed' ? client.launchLiveHost() : client.installLiveHost())
          }
        >
          {state === 'installed' ? t('Open') : t('Install')}
        </button>
      )}
    </li>
  );
}

function describeInstallation(installation: unknown): string {
  switch (readText(installation, 'state')) {
    case 'downloading': {
      const { received, size } = isRecord(installation) ? installation : {};
      // Rounded down, so 100 appears when all has been received: 1535 of 2048 gives 74. Without a
      // usable size it stays at 0 instead of dividing by zero.
      const share = Number(size) > 0 ? Math.floor((100 * Number(received)) / Number(size)) : 0;
      return t('It is being downloaded: {{percent}} %', { percent: String(share) });
    }
    case 'unpacking':
      return t('It is being installed.');
    case 'installed':
      return t('It is installed, but not open.');
    // The button beside it offers to install again, as the state is neither "installed" nor one of
    // work under way.
    case 'failed':
      return readText(installation, 'message') ?? '';
    default:
      return t('The program that has the microphone. It is missing.');
  }
}

/** The key stands in the field alone, and is gone with it. */
function KeyDialog({
  onSave,
  onClose,
}: {
  /**
   * The promise must be handed back, since a refused key is reported through it.
   */
  onSave: (value: string) => Promise<unknown>;
  onClose: () => void;
}) {
  // The field is read when the user confirms, so typing puts nothing into the component's state.
  const field = useRef<HTMLInputElement>(null);
  return (
    <Dialog
      title={t('Key for the Lumeri realtime service')}
      action={t('Save')}
      onConfirm={() => onSave(field.current?.value ?? '')}
      onClose={onClose}
    >
      <label class="field">
        {t('Key')}
        <input ref={field} type="password" autocomplete="off" required />
      </label>
    </Dialog>
  );
}
