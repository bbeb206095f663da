/*
 * Turns the user's settings into what a spoken call needs: first a plain configuration with
 * defaults filled in, then a credential with a validated endpoint and a wrapped key. Both come
 * from the `experimental.liveVoice` section. The configuration never holds the key, so it can be
 * read without one.
 */
import { type BrandedSecret, brandSecret } from '@tarn-code/core/secrets/brandSecret';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import {
  getDefaultLiveEndpoint,
  LiveProviderConfigError,
  validateRealtimeEndpoint,
} from './endpoint.ts';

export interface LiveVoiceConfiguration {
  enabled: boolean;
  model: string;
  endpoint: string;
  voice: string;
  shortcut: string | undefined;
}

/** `settings`: all of the user's. The key is in no view of them, so it is read apart. */
export function readLiveVoiceConfiguration(settings: unknown): LiveVoiceConfiguration {
  const section = getSection(settings);
  // Only the boolean true enables it; the text 'true' does not. Empty text falls back to the
  // default just like a missing value. The endpoint is not validated yet.
  return {
    enabled: readMember(section, 'enabled') === true,
    model: readText(section, 'model') || LIVE_DEFAULTS.model,
    endpoint: readText(section, 'endpoint') || getDefaultLiveEndpoint(),
    voice: readText(section, 'voice') || LIVE_DEFAULTS.voice,
    shortcut: readText(section, 'shortcut'),
  };
}

export interface LiveCredential {
  endpoint: string;
  realtimeModel: string;
  voice: string;
  /** No log and no JSON text shows it. */
  apiKey: BrandedSecret;
}

export function resolveLiveProviderCredential(
  settings: unknown,
  { allowDisabled = false, apiKey: given = '' }: { allowDisabled?: boolean; apiKey?: string } = {},
): LiveCredential {
  const { enabled, endpoint, model, voice } = readLiveVoiceConfiguration(settings);
  if (!enabled && !allowDisabled) throw new LiveProviderConfigError('Live Voice is disabled.');
  // A given key goes before the stored one. If it is blank after trimming, the stored one is used.
  const apiKey = given.trim() || readStoredLiveApiKey(settings);
  if (!apiKey) {
    throw new LiveProviderConfigError('The Lumeri Realtime API key is not configured.');
  }
  return {
    endpoint: validateRealtimeEndpoint(endpoint),
    realtimeModel: model,
    voice,
    apiKey: brandSecret(apiKey),
  };
}

/**
 * Gives the bare key, or '' when there is none.
 */
export function readStoredLiveApiKey(settings: unknown): string {
  return (readText(getSection(settings), 'apiKey') ?? '').trim();
}

function getSection(settings: unknown): unknown {
  return readMember(readMember(settings, 'experimental'), 'liveVoice');
}

const LIVE_DEFAULTS = { model: 'tarn-omni-realtime', voice: 'default' };
