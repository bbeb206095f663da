import { findByPinnedSetting } from '@tarn-code/core/models/modelChoice';
import type { AvailableModel } from '@tarn-code/core/models/modelRegistry';

export const VOICE_TRANSPORTS = [
  'tarn-asr-chat',
  'tarn-asr-realtime',
  'lumeri-task-realtime',
] as const;
/** The first takes a whole recording, the others listen while the user speaks. */
export type VoiceTransport = (typeof VOICE_TRANSPORTS)[number] | 'unsupported';

/** What the entry of a model says counts; else its id tells. */
export function resolveVoiceTransport({
  id,
  voiceTransport,
}: Pick<AvailableModel, 'id' | 'voiceTransport'>): VoiceTransport {
  const written = VOICE_TRANSPORTS.find(transport => transport === voiceTransport);
  if (written) return written;
  if (voiceTransport !== undefined) return 'unsupported';
  return ID_PATTERNS.find(([pattern]) => pattern.test(id))?.[1] ?? 'unsupported';
}

const ID_PATTERNS: ReadonlyArray<readonly [RegExp, VoiceTransport]> = [
  [/^tarn.{0,100}-asr\b.*realtime/i, 'tarn-asr-realtime'],
  [/^tarn.*-asr\b/i, 'tarn-asr-chat'],
  [/^lumeri-asr-/i, 'lumeri-task-realtime'],
];

export function isStreamingTransport(transport: VoiceTransport): boolean {
  return transport === 'tarn-asr-realtime' || transport === 'lumeri-task-realtime';
}

interface ConfiguredModels {
  getAllConfiguredModels(): AvailableModel[];
}

/**
 * The model that a setting such as `openai:ear`, `ear` or one with an endpoint of its own means. Of
 * several with one id, the first is taken.
 */
export function readVoiceModel(
  setting: string | undefined,
  models: ConfiguredModels,
): AvailableModel | undefined {
  return findVoiceModels(setting, models)[0];
}

/** Several, where providers have models of the same name. */
export function findVoiceModels(
  setting: string | undefined,
  models: ConfiguredModels,
): AvailableModel[] {
  return findByPinnedSetting(models, setting);
}

export function isStreamingVoiceModel(
  setting: string | undefined,
  models: ConfiguredModels,
): boolean {
  const model = readVoiceModel(setting, models);
  return model !== undefined && isStreamingTransport(resolveVoiceTransport(model));
}

export interface VoiceModelOption {
  id: string;
  transport: VoiceTransport;
}

/** All that can turn speech into text, each once. */
export function listVoiceModels(models: ConfiguredModels): VoiceModelOption[] {
  const options = new Map<string, VoiceModelOption>();
  for (const model of models.getAllConfiguredModels()) {
    const transport = resolveVoiceTransport(model);
    if (transport !== 'unsupported' && !options.has(model.id)) {
      options.set(model.id, { id: model.id, transport });
    }
  }
  return [...options.values()];
}
