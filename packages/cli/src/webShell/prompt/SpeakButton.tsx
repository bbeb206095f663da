import { t } from '../../i18n/translate.ts';
import { IconButton } from '../parts/IconButton.tsx';
import { useWatched } from '../parts/useWatched.ts';
import type { Microphone } from './microphone.ts';

interface Props {
  microphone: Microphone;
  start: () => void;
}

/** Begins to listen, and ends it. */
export function SpeakButton({ microphone, start }: Props) {
  const state = useWatched(microphone, () => microphone.state);
  return (
    <IconButton
      class="speak"
      icon="microphone"
      label={state === 'off' ? t('Dictate') : t('Stop listening')}
      aria-pressed={state !== 'off'}
      disabled={state === 'finishing'}
      onClick={() => (state === 'off' ? start() : microphone.finish())}
    />
  );
}

/** What was understood so far. It goes into the text when all of it is there. */
export function HeardWords({ microphone }: { microphone: Microphone }) {
  const state = useWatched(microphone, () => microphone.state);
  const interim = useWatched(microphone, () => microphone.interim);
  return state === 'off' ? null : (
    <p class="heard" role="status">
      {interim || t('Listening…')}
    </p>
  );
}
