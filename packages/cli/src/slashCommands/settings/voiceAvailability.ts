import { existsSync } from 'node:fs';
import { t } from '../../i18n/translate.ts';

export interface VoiceEnvironment {
  platform: NodeJS.Platform;
  env: Readonly<Record<string, string | undefined>>;
  fileExists?: (path: string) => boolean;
}

/** Why nobody can be heard here; nothing where dictation can work. */
export function getVoiceUnavailableReason({
  platform,
  env,
  fileExists = existsSync,
}: VoiceEnvironment = process): string | undefined {
  if (!PLATFORMS.has(platform)) {
    return t('Voice dictation is not supported on {{platform}}.', { platform });
  }
  const isWsl = platform === 'linux' && Boolean(env['WSL_DISTRO_NAME'] || env['WSL_INTEROP']);
  if (!isWsl || env['PULSE_SERVER'] || fileExists('/mnt/wslg/PulseServer')) return undefined;
  return t(
    'Voice dictation needs microphone access, which is unavailable in this WSL session. Use WSLg/PulseAudio, or run Tarn Code on a host with a microphone.',
  );
}

const PLATFORMS: ReadonlySet<string> = new Set(['darwin', 'linux', 'win32']);
