/** How a workspace is spoken to: what clients read, and what they may change. */
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { Environment } from '@tarn-code/core/models/authType';
import type { AvailableModel } from '@tarn-code/core/models/modelRegistry';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { getPersistScopeForModelSelection } from '../../../config/settings/persistScope.ts';
import type { LoadedSettings } from '../../../config/settings/settings.ts';
import { isOfferedFor } from '../../../slashCommands/shared/modelPurposes.ts';
import { buildModelsConfig } from '../../../voice/daemonVoiceContext.ts';
import { describeForClient, VoiceError } from '../../../voice/errorRedaction.ts';
import type { VoiceClip } from '../../../voice/serviceProtocol/batchRecognition.ts';
import { transcribeVoiceAudio } from '../../../voice/transcribeClip.ts';
import {
  resolveVoiceStreamConfig,
  resolveVoiceTranscriptionConfig,
} from '../../../voice/transcriptionConfig.ts';
import {
  findVoiceModels,
  readVoiceModel,
  resolveVoiceTransport,
  type VoiceTransport,
} from '../../../voice/voiceModels.ts';
import type { DaemonLog } from '../../log/daemonLog.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import { openWorkspaceSettings } from '../settings/persistSettings.ts';

export interface VoiceModelDescriptor {
  id: string;
  /**
   * `describeModel` gives no descriptor for an unsupported transport, so clients needn't expect
   * one.
   */
  transport: Exclude<VoiceTransport, 'unsupported'>;
}

export interface WorkspaceVoiceStatus {
  v: 1;
  workspaceCwd: string;
  enabled: boolean;
  mode: string;
  language: string;
  /**
   * Null when none is saved. It may also be a saved text that matches no configured model, and so
   * be absent from `availableVoiceModels`.
   */
  voiceModel: string | null;
  availableVoiceModels: VoiceModelDescriptor[];
}

/**
 * A field left undefined stays as it is saved, because `buildWorkspaceVoiceSettingsWrites` makes
 * no write for it.
 */
export interface VoiceUpdate {
  enabled?: boolean;
  mode?: string;
  language?: string;
  /** The empty text means no model. */
  voiceModel?: string;
}

export interface VoiceSettingsWrite {
  scope: 'User' | 'Workspace';
  key: string;
  value: unknown;
}

/**
 * Stands for faults in what the client sent or in the settings, hence status 400; `code` tells the
 * cases apart.
 */
export class WorkspaceVoiceError extends ServeError {
  override readonly name = 'WorkspaceVoiceError';
  constructor(code: string, message: string) {
    super(message, { status: 400, code });
  }
}

export function buildWorkspaceVoiceStatus(
  workspaceCwd: string,
  settings: LoadedSettings,
): WorkspaceVoiceStatus {
  // Without any voice settings this gives enabled, `tap` and an empty language.
  // `validateWorkspaceVoiceState` repeats the default for `enabled`, so the two have to change
  // together.
  const { enabled = true, mode = 'tap', language = '' } = settings.merged.general?.voice ?? {};
  return {
    v: 1,
    workspaceCwd,
    enabled,
    mode,
    language,
    voiceModel: readCurrentModel(settings) ?? null,
    availableVoiceModels: listAvailableVoiceModels(settings),
  };
}

/** The terminal saves `openai:ear`, which clients would not find among the ids. */
function readCurrentModel(settings: LoadedSettings): string | undefined {
  const { voiceModel } = settings.merged;
  // A text that matches no model is passed on as it was saved, so the status still shows it. The
  // empty text becomes undefined, which the status turns into null.
  return readVoiceModel(voiceModel, buildModelsConfig(settings))?.id ?? (voiceModel || undefined);
}

export function listAvailableVoiceModels(settings: LoadedSettings): VoiceModelDescriptor[] {
  const models = buildModelsConfig(settings).getAllConfiguredModels();
  const ids = models.map(({ id }) => id);
  // An id is a double if it stands at a later index than its first one. For `a, b, a` the last
  // index is 2 but `indexOf` gives 0, so `a` is a double. Both models with that id are then left
  // out and only `b` is listed, since an id alone couldn't say which of them is meant.
  const doubles = new Set(ids.filter((id, index) => ids.indexOf(id) !== index));
  if (doubles.size > 0) {
    debugLogger.debug(`Skipping duplicate voice model ids: ${[...doubles].join(', ')}`);
  }
  return models.filter(({ id }) => !doubles.has(id)).flatMap(model => describeModel(model) ?? []);
}

/**
 * Undefined means that the model can't serve for voice, by its transport or by its purposes. The
 * list drops such a model, while the validation turns it into an error.
 */
function describeModel(model: AvailableModel): VoiceModelDescriptor | undefined {
  const transport = resolveVoiceTransport(model);
  return transport !== 'unsupported' && isOfferedFor('voice', model)
    ? { id: model.id, transport }
    : undefined;
}

export function validateWorkspaceVoiceModel(
  settings: LoadedSettings,
  id: string,
): VoiceModelDescriptor {
  // The checks go from unknown over ambiguous to unsupported, so that a model is only described
  // once it is the single match.
  const matches = findVoiceModels(id, buildModelsConfig(settings));
  const [model] = matches;
  if (!model) {
    throw new WorkspaceVoiceError('unknown_voice_model', `Voice model '${id}' is not configured.`);
  }
  if (matches.length > 1) {
    throw new WorkspaceVoiceError('ambiguous_voice_model', `Voice model '${id}' is ambiguous.`);
  }
  const descriptor = describeModel(model);
  if (descriptor) return descriptor;
  throw new WorkspaceVoiceError(
    'unsupported_voice_model',
    `Voice model '${id}' cannot be used for transcription.`,
  );
}

export function validateWorkspaceVoiceConfig(
  settings: LoadedSettings,
  id: string,
  env?: Environment,
): VoiceModelDescriptor {
  // Goes further than the check of the id: it also resolves the configuration that a transcription
  // would need. The resolved value is dropped, as only whether resolving throws matters here.
  const descriptor = validateWorkspaceVoiceModel(settings, id);
  // `tarn-asr-chat` takes whole recordings, and the other supported transports are resolved as
  // streams.
  const resolve =
    descriptor.transport === 'tarn-asr-chat'
      ? resolveVoiceTranscriptionConfig
      : resolveVoiceStreamConfig;
  try {
    resolve({ config: buildModelsConfig(settings, env), settings, voiceModel: id, env });
  } catch (error) {
    // Whatever resolving throws reaches the client as a 400 with its own message; the general
    // sentence stands in when that message is empty.
    const message =
      getErrorMessage(error) || `Voice model '${id}' is not configured for transcription.`;
    throw new WorkspaceVoiceError('invalid_voice_model', message);
  }
  return descriptor;
}

export function validateWorkspaceVoiceState(
  settings: LoadedSettings,
  update: VoiceUpdate,
  env?: Environment,
): void {
  // Keys that are present but undefined count as missing. An empty update is refused too, because
  // `every` is true for an empty list.
  if (Object.values(update).every(value => value === undefined)) {
    throw new WorkspaceVoiceError(
      'invalid_voice_update',
      'Give at least one of `enabled`, `mode`, `language` and `voiceModel`.',
    );
  }
  // Done before the returns below, so an unknown model is refused even when voice is off. The
  // empty text passes, as it names no model.
  if (update.voiceModel) validateWorkspaceVoiceModel(settings, update.voiceModel);
  // This is the state after the update: its own value first, then the saved one, then the default.
  // Voice that ends up off needs no usable model.
  if (!(update.enabled ?? settings.merged.general?.voice?.enabled ?? true)) return;
  // Who only chooses a language isn't asked for a model.
  if (update.enabled === undefined && update.voiceModel === undefined) return;
  // `??` lets the empty text through instead of falling back to the saved model. So `{ voiceModel:
  // '' }` is refused while voice stays on, but accepted together with `enabled: false`.
  const model = update.voiceModel ?? readCurrentModel(settings);
  if (!model) {
    throw new WorkspaceVoiceError(
      'voice_model_required',
      'A valid voiceModel is required before enabling voice.',
    );
  }
  validateWorkspaceVoiceConfig(settings, model, env);
}

export function buildWorkspaceVoiceSettingsWrites(
  settings: LoadedSettings,
  { voiceModel, mode, language, enabled }: VoiceUpdate,
  { scope }: { scope?: VoiceSettingsWrite['scope'] | undefined } = {},
): VoiceSettingsWrite[] {
  // A given scope holds for all writes. Otherwise the model and the preferences find their scopes
  // separately, so one update may write to both the user and the workspace.
  const ofPreferences = scope ?? getVoiceSettingsScope(settings);
  const writes: VoiceSettingsWrite[] = [
    {
      scope: scope ?? getPersistScopeForModelSelection(settings),
      key: 'voiceModel',
      value: voiceModel,
    },
    { scope: ofPreferences, key: 'general.voice.mode', value: mode },
    { scope: ofPreferences, key: 'general.voice.language', value: language },
    { scope: ofPreferences, key: 'general.voice.enabled', value: enabled },
  ];
  // Only undefined is dropped: `{ voiceModel: '', enabled: false }` gives two writes, with the
  // empty text and with false.
  return writes.filter(({ value }) => value !== undefined);
}

/** A voice belongs to its user, unless the project has said something of its own. */
function getVoiceSettingsScope(settings: LoadedSettings): VoiceSettingsWrite['scope'] {
  // Asks the workspace's own settings rather than the merged ones, where a voice set by the user
  // would look like one of the project. Without trust the answer is `User`.
  const isOfProject =
    settings.isTrusted && settings.workspace.originalSettings?.general?.voice !== undefined;
  return isOfProject ? 'Workspace' : 'User';
}

/** Whether clients can send a whole recording to be written down. */
export function isWorkspaceVoiceTranscriptionAvailable(
  runtime: WorkspaceRuntime | undefined,
  log: DaemonLog,
): boolean {
  if (!runtime) return false;
  // A failure to open the settings is logged and answered with false, so asking for this
  // capability doesn't fail with it.
  try {
    return hasConfiguredBatchVoiceTranscriptionModel(openWorkspaceSettings(runtime));
  } catch (error) {
    log.warn(`workspace voice transcription capability check failed: ${getErrorMessage(error)}`);
    return false;
  }
}

function hasConfiguredBatchVoiceTranscriptionModel(
  settings: LoadedSettings,
  env?: Environment,
): boolean {
  // Stops at the first model whose configuration resolves. One that doesn't is logged and passed
  // over, so a broken entry can't hide a usable one after it.
  return listAvailableVoiceModels(settings)
    .filter(({ transport }) => transport === 'tarn-asr-chat')
    .some(({ id }) => {
      try {
        validateWorkspaceVoiceConfig(settings, id, env);
        return true;
      } catch (error) {
        debugLogger.debug(
          `Skipping unavailable batch voice model '${id}': ${getErrorMessage(error)}`,
        );
        return false;
      }
    });
}

export interface TranscriptionResult {
  text: string;
  model: string;
  transport: VoiceTransport;
}

export async function transcribeWorkspaceVoiceAudio(
  settings: LoadedSettings,
  voiceModel: string,
  clip: VoiceClip,
  { env, signal }: { env?: Environment | undefined; signal: AbortSignal },
): Promise<TranscriptionResult> {
  // Checked first, so that a workspace without a model gets this message and not that of an
  // unknown model with an empty id.
  if (!voiceModel) {
    const message = 'No voice model is configured for this workspace.';
    throw new WorkspaceVoiceError('voice_model_required', message);
  }
  const { id, transport } = validateWorkspaceVoiceModel(settings, voiceModel);
  // A clip is a whole recording, so a model with a streaming transport is refused before anything
  // is sent.
  if (transport !== 'tarn-asr-chat') {
    throw new WorkspaceVoiceError(
      'unsupported_voice_model',
      `Voice model '${id}' requires realtime transcription, which is not supported by this daemon endpoint.`,
    );
  }
  try {
    const text = await transcribeVoiceAudio(clip, {
      config: buildModelsConfig(settings, env),
      settings,
      voiceModel: id,
      env,
      abortSignal: signal,
    });
    return { text, model: id, transport };
  } catch (error) {
    // Must come before the error is translated: a cancelled call then throws the reason of its
    // signal and isn't reported as a failed transcription.
    signal.throwIfAborted();
    debugLogger.debug(`transcription failed: ${getErrorMessage(error)}`);
    // The client gets this description, while the message of the error itself goes to the debug
    // log.
    const message = describeForClient(error);
    // A `VoiceError` becomes a 400 like the other faults of model and settings; anything else
    // counts as a failure further on and becomes a 502.
    if (error instanceof VoiceError) throw new WorkspaceVoiceError('invalid_voice_model', message);
    throw new ServeError(message, { status: 502, code: 'voice_transcription_failed' });
  }
}

const debugLogger = createDebugLogger('VOICE');
