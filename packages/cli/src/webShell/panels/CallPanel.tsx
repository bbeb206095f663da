/*
 * Shows the state of a spoken call and lets the user begin, mute or end it. The panel loads one
 * answer from the daemon and hands its parts to the call and to the setup below. Their buttons
 * start a request and pass its promise up to "change", which shows an error and loads the answer
 * again, so what is drawn follows the daemon and not the click.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readText } from '@tarn-code/core/utils/json/members';
import { useCallback, useState } from 'preact/hooks';
import { t } from '../../i18n/translate.ts';
import { useShell } from '../app/shell.ts';
import { Switch } from '../parts/Switch.tsx';
import { useLoaded } from '../parts/useLoaded.ts';
import { CallSetup } from './CallSetup.tsx';
import { TroubleNotice } from './TroubleNotice.tsx';

/**
 * The values are unknown, so each place that reads one checks its type or compares it strictly.
 */
type Answer = Readonly<Record<string, unknown>>;

/** A spoken call: how it stands, its buttons, and what has to be there before the first one. */
export function CallPanel() {
  const { client } = useShell().link;
  // The callback stays the same function until the client changes, so that a new drawing alone
  // does not look like something else to load.
  const { value, failure, reload } = useLoaded(
    useCallback(() => client.liveSetup(), [client]),
    REFRESH_MS,
  );
  // Kept apart from the failure of loading: a refused request is shown above the panel, which
  // stays in use.
  const [trouble, setTrouble] = useState<unknown>();
  // Takes a request that is already under way. The answer is loaded again after a failure too,
  // since the state may have changed all the same.
  const change = (request: Promise<unknown>) => {
    setTrouble(undefined);
    request.catch(setTrouble).finally(reload);
  };
  // A failure to load is shown just while there is no answer to draw.
  if (!value) return failure === undefined ? null : <TroubleNotice error={failure} />;
  const { live } = value;
  // Opened by an old address, at a daemon that has no calls.
  if (!isRecord(live)) return <p>{readText(value, 'message')}</p>;
  return (
    <>
      {trouble !== undefined && <TroubleNotice error={trouble} />}
      <Call live={live} isEnabled={value['enabled'] === true} onChange={change} />
      <CallSetup setup={value} live={live} onChange={change} />
    </>
  );
}

interface CallProps {
  live: Answer;
  isEnabled: boolean;
  onChange: (request: Promise<unknown>) => void;
}

function Call({ live, isEnabled, onChange }: CallProps) {
  const { client } = useShell().link;
  const state = readText(live, 'state') ?? 'idle';
  // A state that the page does not know counts as a running call, so hanging up stays possible.
  const isIdle = state === 'idle';
  // Both must be plainly true. Switched on but not available, for example, gives the text that
  // something is missing, and both buttons are disabled.
  const canStart = isEnabled && live['available'] === true;
  const message = readText(live, 'message');
  return (
    <section>
      <p role="status">
        {STATES[state]?.() ??
          (canStart
            ? t('Press {{shortcut}} anywhere, or begin here.', {
                shortcut: readText(live, 'shortcut') ?? '',
              })
            : t('Something is missing before you can talk.'))}
      </p>
      {isEnabled && message && <p class="notice">{message}</p>}
      <Question question={live['pendingPermission']} />
      {isIdle ? (
        <div class="buttons">
          <button
            type="button"
            class="main"
            disabled={!canStart}
            onClick={() => onChange(client.startLiveCall())}
          >
            {t('Begin a call')}
          </button>
          <button
            type="button"
            disabled={!canStart}
            onClick={() => onChange(client.startLiveCall('new'))}
          >
            {t('Begin anew')}
          </button>
        </div>
      ) : (
        <>
          <Switch
            label={t('Microphone')}
            isOn={live['inputMuted'] !== true}
            onChange={isOn => onChange(client.muteLiveCall({ inputMuted: !isOn }))}
          />
          <Switch
            label={t('Speaker')}
            isOn={live['outputMuted'] !== true}
            onChange={isOn => onChange(client.muteLiveCall({ outputMuted: !isOn }))}
          />
          <div class="buttons">
            <button type="button" class="bad" onClick={() => onChange(client.stopLiveCall())}>
              {t('Hang up')}
            </button>
          </div>
        </>
      )}
    </section>
  );
}

/** No voice can answer it, so the page leads to where it stands. */
function Question({ question }: { question: unknown }) {
  const { address } = useShell();
  // Without a session there is nowhere to lead to, so no notice is drawn; a missing title merely
  // leaves the question empty.
  const sessionId = readText(question, 'sessionId');
  if (!sessionId) return null;
  return (
    <div class="notice" role="alert">
      <span>
        {t('The agent asks: {{question}}', { question: readText(question, 'title') ?? '' })}
      </span>
      <button type="button" class="quiet" onClick={() => address.go({ sessionId })}>
        {t('Answer')}
      </button>
    </div>
  );
}

/**
 * Functions, so that a text is translated when it is drawn and not when the module is loaded.
 * "idle" is absent on purpose of the lookup: it falls through to the text that depends on whether
 * a call can start.
 */
const STATES: Readonly<Record<string, () => string>> = {
  starting: () => t('The call begins…'),
  listening: () => t('The agent listens.'),
  thinking: () => t('The agent thinks.'),
  speaking: () => t('The agent speaks.'),
  stopping: () => t('The call ends…'),
};

/** A call changes by what is said, in a conversation that this page may not have open. */
const REFRESH_MS = 1_000;
