import type { Config } from '@tarn-code/core/config/config';
import type { LoadedSettings } from './settings/settings.ts';
import { readPlainParameters } from './settingsParameters.ts';

/** Lets a running session use the models that the settings name for side tasks. */
export async function updateSideModels(
  config: Config,
  settings: Pick<LoadedSettings, 'merged'>,
): Promise<void> {
  const {
    fastModel,
    compactionModel,
    visionModel,
    voiceModel,
    advisorModel,
    imageGenerationModel,
  } = readPlainParameters(settings.merged);
  Object.assign(config, {
    ...{ fastModel, compactionModel, visionModel, voiceModel, advisorModel, imageGenerationModel },
  });
  const registry = config.getToolRegistry();
  if (!registry || !imageGenerationModel) return;
  await config.registerImageGenerationTool(registry);
  await config.getLlmClient()?.setTools();
}
