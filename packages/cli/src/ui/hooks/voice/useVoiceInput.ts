import type { Config } from '@tarn-code/core/config/config';
import { useEffect, useState } from 'react';
import type { LoadedSettings } from '../../../config/settings/settings.ts';
import { t } from '../../../i18n/translate.ts';
import { getVoiceUnavailableReason } from '../../../slashCommands/settings/voiceAvailability.ts';
import { StateStore } from '../../../utils/stateStore.ts';
import type { Dictation, DictationState } from '../../../voice/dictation.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import type { KeypressEvent } from '../../input/keypressEvent.ts';
import type { TextBuffer } from '../../textBuffer/useTextBuffer.ts';
import { useStore } from '../useStore.ts';
import { insertTranscript } from './insertTranscript.ts';

export interface VoiceInputHost {
  config: Config;
  settings: LoadedSettings;
  buffer: TextBuffer;
  /** False while something else takes the keys, and stands where the prompt was. */
  isFocused: boolean;
  notify: (type: 'info' | 'error', text: string) => void;
}

export interface VoiceInput {
  state: DictationState;
  /** True for keys that belong to a dictation. They come before all others. */
  handleKey: (key: KeypressEvent) => boolean;
}

/** Dictation for a prompt. Nothing of it is loaded before the first use. */
export function useVoiceInput(host: VoiceInputHost): VoiceInput {
  const [control] = useState(() => new VoiceControl(host));
  control.host = host;
  // Nobody is heard without seeing it, or without a key to end it. What was said until then is kept.
  useEffect(() => {
    if (!host.isFocused) control.end();
  }, [control, host.isFocused]);
  useEffect(() => () => control.cancel(), [control]);
  return { state: useStore(control.state), handleKey: control.handleKey };
}

class VoiceControl {
  readonly state = new StateStore<DictationState>({
    status: 'idle',
    interimText: '',
    audioLevel: 0,
  });
  host: VoiceInputHost;
  private dictation: Dictation | undefined;
  /** One for all presses that come before it is there: each has its own microphone. */
  private loading: Promise<Dictation> | undefined;
  private isLoading = false;
  private release: NodeJS.Timeout | undefined;

  constructor(host: VoiceInputHost) {
    this.host = host;
  }

  readonly handleKey = (key: KeypressEvent): boolean => {
    if (keyMatchers.dictate(key)) {
      this.handleDictationKey();
      return true;
    }
    if (!this.isActive) return false;
    if (keyMatchers.escape(key) || keyMatchers.interrupt(key)) this.cancel();
    // An editor would hide the recording, and what it gives back would take the place of the words.
    else if (keyMatchers.submit(key) || keyMatchers.openExternalEditor(key)) this.end();
    else return false;
    return true;
  };

  readonly cancel = (): void => {
    this.isLoading = false;
    this.dictation?.cancel();
  };

  /** One that hasn't begun yet doesn't begin any more. */
  readonly end = (): void => {
    if (this.isLoading) this.cancel();
    else void this.dictation?.end();
  };

  private get isActive(): boolean {
    return this.isLoading || this.dictation?.isActive === true;
  }

  private handleDictationKey(): void {
    if (this.host.settings.merged.general?.voice?.mode === 'hold') this.hold();
    else if (this.isActive) this.end();
    else void this.begin();
  }

  /** Terminals tell nothing of a key that is let go: its repeats just stop. Until then they begin nothing. */
  private hold(): void {
    const isRepeat = this.release !== undefined;
    clearTimeout(this.release);
    const letGo = () => {
      this.release = undefined;
      this.end();
    };
    this.release = setTimeout(letGo, isRepeat ? NEXT_REPEAT_MS : FIRST_REPEAT_MS);
    if (!isRepeat && !this.isActive) void this.begin();
  }

  private async begin(): Promise<void> {
    const { config, settings, notify } = this.host;
    const obstacle =
      getVoiceUnavailableReason() ??
      (settings.merged.general?.voice?.enabled === false
        ? t('Voice input is off. To switch it on: /voice on')
        : config.getVoiceModel()
          ? undefined
          : t('No model turns speech into text yet. To choose one: /model --voice'));
    if (obstacle) return notify('error', obstacle);
    this.isLoading = true;
    this.loading ??= this.load();
    const dictation = await this.loading;
    // Taken back meanwhile, or begun by another press.
    if (!this.isLoading) return;
    this.isLoading = false;
    this.dictation = dictation;
    await dictation.begin();
  }

  private async load(): Promise<Dictation> {
    const [{ Dictation }, { refineTranscript }, { readKeytermsContext }] = await Promise.all([
      import('../../../voice/dictation.ts'),
      import('../../../voice/refineTranscript.ts'),
      import('../../../voice/transcriptionConfig.ts'),
    ]);
    const dictation = new Dictation({
      getContext: () => {
        const { config, settings } = this.host;
        return { config, settings, voiceModel: config.getVoiceModel() ?? '' };
      },
      insert: text => void insertTranscript(this.host.buffer, text),
      notify: (type, text) => this.host.notify(type, text),
      refine: (text, signal) => {
        const { config, settings } = this.host;
        return refineTranscript(config, text, readKeytermsContext(settings), signal);
      },
    });
    dictation.state.subscribe(() => this.state.set(dictation.state.get()));
    return dictation;
  }
}

/** Keyboards wait this long before they repeat a key, and then tell it about thirty times a second. */
const FIRST_REPEAT_MS = 900;
const NEXT_REPEAT_MS = 300;
