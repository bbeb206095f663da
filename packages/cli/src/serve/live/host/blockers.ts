import type { HostHello } from './hostFrames.ts';

/** Why nobody can talk with the agent at the moment. */
export type LiveBlocker = keyof typeof BLOCKER_MESSAGES;

const BLOCKER_MESSAGES = {
  host_missing: 'Tarn Live Host is not connected.',
  host_disconnected: 'Tarn Live Host disconnected.',
  host_version: 'Tarn Live Host is not protocol-compatible.',
  microphone_permission: 'Microphone permission is required.',
  accessibility_permission: 'Accessibility permission is required.',
  screen_recording_permission: 'Screen Recording permission is required.',
  audio_input: 'Live Host audio input self-check failed.',
  audio_output: 'Live Host audio output self-check failed.',
  global_shortcut: 'Live Host global shortcut self-check failed.',
  vuzovud: 'Vuzovud self-check failed.',
  provider_config: 'Live provider configuration is invalid.',
  provider_unreachable: 'The Live provider is unreachable.',
} as const;

export type HostFailure = 'host_disconnected' | 'host_version';

export interface ProviderReachability {
  state: 'unavailable';
  blocker?: 'provider_config' | 'provider_unreachable';
  message?: string;
}

/** Whether the agent's side of a call is in place, with its tools. */
export interface VuzovudReadiness {
  state: 'checking' | 'ready' | 'unavailable';
  message: string;
}

export interface Readiness {
  provider: ProviderReachability | undefined;
  vuzovud: VuzovudReadiness;
  hello: HostHello | undefined;
  hadConnectedHost: boolean;
  lastHostFailure: HostFailure | undefined;
}

export function resolveBlocker(readiness: Readiness): LiveBlocker | undefined {
  const { provider, vuzovud, hello, hadConnectedHost, lastHostFailure } = readiness;
  if (provider) return provider.blocker ?? 'provider_config';
  if (!hello) {
    if (lastHostFailure === 'host_version') return 'host_version';
    return hadConnectedHost ? 'host_disconnected' : 'host_missing';
  }
  const { permissions, selfChecks } = hello;
  if (permissions.microphone !== 'granted') return 'microphone_permission';
  if (permissions.accessibility !== 'granted') return 'accessibility_permission';
  if (permissions.screenRecording !== 'granted') return 'screen_recording_permission';
  if (!selfChecks.audioInput) return 'audio_input';
  if (!selfChecks.audioOutput) return 'audio_output';
  if (!selfChecks.globalShortcut) return 'global_shortcut';
  return selfChecks.vuzovud && vuzovud.state === 'ready' ? undefined : 'vuzovud';
}

export function blockerMessage(
  blocker: LiveBlocker,
  { provider, vuzovud, hello }: Pick<Readiness, 'provider' | 'vuzovud' | 'hello'>,
): string {
  const isOfProvider = blocker === 'provider_config' || blocker === 'provider_unreachable';
  const own =
    (isOfProvider && provider?.message) ||
    (blocker === 'vuzovud' && hello?.selfChecks.vuzovud && vuzovud.message);
  return own || BLOCKER_MESSAGES[blocker];
}
