/*
 * Gathers the settings, models and voice model that a dictation in one workspace needs. Settings
 * are loaded first, under rules that depend on the given environment and on whether the workspace
 * is trusted. The models are then built from the merged settings, and the transcription setup is
 * resolved once before the context is returned. Later callers turn the context into resolver
 * arguments with the same helper that this check uses.
 */
import type { Environment } from '@tarn-code/core/models/authType';
import { resolveCliGenerationConfig } from '@tarn-code/core/models/generationConfig';
import { ModelsConfig } from '@tarn-code/core/models/modelsConfig';
import type { LoadedSettings } from '../config/settings/settings.ts';
import { type LoadSettingsOptions, loadSettings } from '../config/settings/settingsLoader.ts';
import {
  resolveVoiceTranscriptionConfig,
  VoiceConfigError,
  type VoiceResolverArguments,
} from './transcriptionConfig.ts';
import { isStreamingVoiceModel } from './voiceModels.ts';

/** What the daemon needs for a dictation in a workspace; its agents aren't asked. */
export interface DaemonVoiceContext {
  settings: LoadedSettings;
  models: ModelsConfig;
  env?: Environment;
  voiceModel: string;
  streaming: boolean;
}

export interface VoiceContextOptions {
  env?: Environment | undefined;
  /** Nothing while the user hasn't decided. */
  workspaceTrusted?: boolean | undefined;
}

export function loadDaemonVoiceContext(
  workspaceDir: string,
  options: VoiceContextOptions = {},
): DaemonVoiceContext {
  const { env } = options;
  const settings = loadVoiceSettings(workspaceDir, options);
  const { voiceModel } = settings.merged;
  // An empty name counts as none.
  if (!voiceModel) {
    throw new VoiceConfigError('No voice model is configured for this workspace.');
  }
  const models = buildModelsConfig(settings, env);
  const context = {
    settings,
    models,
    voiceModel,
    streaming: isStreamingVoiceModel(voiceModel, models),
    ...(env && { env }),
  };
  // The result is dropped. The call is here so that an error in the setup comes out now and not in
  // the middle of a dictation.
  resolveVoiceTranscriptionConfig(toResolverArguments(context));
  return context;
}

export function toResolverArguments(context: DaemonVoiceContext): VoiceResolverArguments {
  const { models, settings, voiceModel, env } = context;
  return { config: models, settings, voiceModel, env };
}

export function loadVoiceSettings(
  workspaceDir: string,
  { env, workspaceTrusted }: VoiceContextOptions,
): LoadedSettings {
  const trust = workspaceTrusted === undefined ? {} : { workspaceTrusted };
  // Only an explicit false skips the workspace settings; undefined, the undecided case, doesn't.
  const untrusted = { skipWorkspaceSettings: workspaceTrusted === false };
  // With an environment given, none is loaded, whatever the trust. For example, env with
  // workspaceTrusted false passes skipLoadEnvironment true, skipWorkspaceSettings true and
  // workspaceTrusted false.
  if (env) return loadSettings(workspaceDir, { skipLoadEnvironment: true, ...untrusted, ...trust });
  if (workspaceTrusted === undefined) return loadSettings(workspaceDir, true);
  const options: LoadSettingsOptions = workspaceTrusted
    ? trust
    : { consumeCorruptionEnvVars: true, skipLoadEnvironment: true, ...untrusted, ...trust };
  return loadSettings(workspaceDir, options);
}

/**
 * An undefined env from loadDaemonVoiceContext becomes process.env here. The empty argv means that
 * no command-line choice takes part.
 */
export function buildModelsConfig(
  settings: LoadedSettings,
  env: Environment = process.env,
): ModelsConfig {
  const { merged } = settings;
  const start = resolveCliGenerationConfig({ argv: {}, settings: merged, env });
  return new ModelsConfig({
    modelProvidersConfig: merged.modelProviders,
    providerProtocolConfig: merged.providerProtocol,
    generationConfig: start.generationConfig,
    generationConfigSources: start.sources,
    initialAuthType: start.authType,
    initialRegistryBaseUrl: start.registryBaseUrl,
  });
}
