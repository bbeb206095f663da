/*
 * Carries the models for side tasks from the settings into a running session, and reports those
 * that can't be used. `updateSideModels` changes the `Config` in place; `findUnknownSideModels`
 * reads the names back from it and returns one text for each problem, so it judges the settings as
 * of the last update.
 */
import type { Config } from '@tarn-code/core/config/config';
import { parseVisionModelSetting, resolveModelId } from '@tarn-code/core/models/modelSelector';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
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
  // All six keys are always present, so a model that is gone from the settings overwrites the old
  // one with undefined.
  Object.assign(config, {
    fastModel,
    compactionModel,
    visionModel,
    voiceModel,
    advisorModel,
    imageGenerationModel,
  });
  const registry = config.getToolRegistry();
  if (!registry || !imageGenerationModel) return;
  // The tool has to be registered before `setTools` runs, or the client would be given a list
  // without it.
  await config.registerImageGenerationTool(registry);
  await config.getLlmClient()?.setTools();
}

/** Without a word the main model would do their work. */
export function findUnknownSideModels(config: Config): string[] {
  const listed = config.getAllConfiguredModels().map(({ id }) => id);
  const texts = LISTED_SIDE_MODELS.flatMap(key => {
    try {
      const selector = parseVisionModelSetting(config[key])?.selector;
      const id = selector && resolveModelId(selector)?.modelId;
      // The main model passes even if no list has it, and an unset key gives no text.
      if (!id || id === config.getModel() || listed.includes(id)) return [];
      return [`${key}: "${id}" is not used, because none of your lists of models has it.`];
    } catch (error) {
      // Caught for each key, so one malformed setting does not hide the findings on the others.
      return [`${key}: ${getErrorMessage(error)}`];
    }
  });
  const drawer = config.imageGenerationModel;
  return drawer && !config.resolveImageGenerationModel(drawer)
    ? [...texts, `imageGenerationModel: "${drawer}" ${NO_DRAWER}`]
    : texts;
}

const NO_DRAWER =
  'can\'t draw. Its entry in "modelProviders" needs "imageOnly": true, an "envKey" and a "baseUrl" that begins with https.';

const LISTED_SIDE_MODELS = ['fastModel', 'compactionModel', 'visionModel'] as const;
