/** Where the speech of a workspace goes, with which key, and what its recogniser has to know. */
import type { Environment } from '@tarn-code/core/models/authType';
import type { AvailableModel } from '@tarn-code/core/models/modelRegistry';
import { collectProviderModelsForProtocol } from '@tarn-code/core/models/providerLookup';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import type { LoadedSettings } from '../config/settings/settings.ts';
import { getWorkspaceFolder } from '../config/settings/settingsPaths.ts';
import { explainRefusedDestination } from '../config/trust/keyDestinations.ts';
import { readApiKey } from './apiKey.ts';
import { VoiceError } from './errorRedaction.ts';
import { buildKeytermsContext } from './keyterms/keytermsContext.ts';
import { readUserKeyterms } from './keyterms/keytermsFiles.ts';
import { isStreamingTransport, readVoiceModel, resolveVoiceTransport } from './voiceModels.ts';

export interface VoiceResolverArguments {
  config: { getAllConfiguredModels(): AvailableModel[] };
  settings: LoadedSettings;
  voiceModel: string;
  env?: Environment | undefined;
}

export interface VoiceTranscriptionConfig {
  model: string;
  baseUrl: string;
  apiKey?: string;
  allowInsecureBaseUrl?: boolean;
}

export interface VoiceStreamConfig extends VoiceTranscriptionConfig {
  transport: 'tarn-asr-realtime' | 'lumeri-task-realtime';
  language?: string;
  /** Only where the service takes them. */
  keytermsContext?: string;
}

/** For what the user has to put right in the settings. */
export class VoiceConfigError extends VoiceError {
  override name = 'VoiceConfigError';
}

export function resolveVoiceTranscriptionConfig(
  args: VoiceResolverArguments,
): VoiceTranscriptionConfig {
  const { settings, voiceModel, env } = args;
  const entry = getVoiceModelEntry(args);
  const written = entry.registryBaseUrl ?? entry.baseUrl;
  if (!written) throw new VoiceConfigError(`Voice model '${voiceModel}' has no baseUrl.`);
  const baseUrl = normalizeBaseUrl(written, entry.id);
  const apiKey = readApiKey(settings, entry, baseUrl, env);
  const refusal = explainRefusedDestination(settings, getWorkspaceFolder(settings.workspace.path), {
    baseUrl,
    ...(apiKey && { apiKey }),
    ...(entry.envKey && { apiKeyEnvKey: entry.envKey }),
  });
  if (refusal) throw new VoiceConfigError(refusal);
  return {
    model: entry.id,
    baseUrl,
    ...(apiKey && { apiKey }),
    ...(isInsecureAllowed(settings, entry) && { allowInsecureBaseUrl: true }),
  };
}

export function resolveVoiceStreamConfig(args: VoiceResolverArguments): VoiceStreamConfig {
  const config = resolveVoiceTranscriptionConfig(args);
  const transport = resolveVoiceTransport(getVoiceModelEntry(args));
  if (!isStreamingTransport(transport)) {
    throw new VoiceConfigError(
      `Voice model '${config.model}' does not support streaming transcription.`,
    );
  }
  const language = readVoiceLanguage(args.settings);
  const keytermsContext =
    transport === 'tarn-asr-realtime' ? readKeytermsContext(args.settings) : undefined;
  return {
    ...config,
    transport: transport as VoiceStreamConfig['transport'],
    ...(language && { language }),
    ...(keytermsContext && { keytermsContext }),
  };
}

export function getVoiceModelEntry({ config, voiceModel }: VoiceResolverArguments): AvailableModel {
  const entry = readVoiceModel(voiceModel, config);
  if (!entry) throw new VoiceConfigError(`Voice model '${voiceModel}' is not configured.`);
  return entry;
}

export function normalizeBaseUrl(baseUrl: string, model: string): string {
  if (!URL.canParse(baseUrl) || !SCHEMES.has(new URL(baseUrl).protocol)) {
    throw new VoiceConfigError(`Voice model '${model}' has an invalid baseUrl.`);
  }
  const url = new URL(baseUrl);
  if (url.username || url.password) {
    throw new VoiceConfigError(
      `Voice model '${model}' baseUrl must not contain embedded credentials.`,
    );
  }
  return url.href.replace(/(?<!\/)\/+$/, '');
}

const SCHEMES: ReadonlySet<string> = new Set(['https:', 'http:', 'wss:', 'ws:']);

/** A project could send the microphone to its own server. */
function isInsecureAllowed(settings: LoadedSettings, { id, authType, baseUrl }: AvailableModel) {
  return [settings.user, settings.system, settings.systemDefaults]
    .flatMap(({ settings: own }) =>
      collectProviderModelsForProtocol(own.modelProviders, own.providerProtocol, authType),
    )
    .some(
      model =>
        isRecord(model) &&
        model.id === id &&
        model.allowInsecureBaseUrl === true &&
        (!model.baseUrl || model.baseUrl === baseUrl),
    );
}

/** "German", "de-DE" and "auto" are all written by users; services take the code alone. */
export function readVoiceLanguage(settings: LoadedSettings): string | undefined {
  return resolveLanguageCode(settings.merged.general?.voice?.language);
}

export function resolveLanguageCode(language: string | undefined): string | undefined {
  const text = language?.trim().toLowerCase() ?? '';
  const [code = ''] = text.split(/[-_]/);
  if (/^[a-z]{2,3}$/.test(code)) return code;
  if (text === '' || text === 'auto') return undefined;
  return LANGUAGE_CODES.find(known => getNames(known).includes(text));
}

function getNames(code: string): Array<string | undefined> {
  return ['en', code].map(inLanguage =>
    new Intl.DisplayNames([inLanguage], { type: 'language' }).of(code)?.toLowerCase(),
  );
}

const LANGUAGE_CODES =
  'ar bg ca cs da de el en es et fa fi fr he hi hr hu id it ja ko lt lv ms nl no pl pt ro ru sk sl sr sv th tr uk ur vi zh'.split(
    ' ',
  );

export function readKeytermsContext(settings: LoadedSettings): string | undefined {
  return buildKeytermsContext(readUserKeyterms(settings));
}
