import { switchModel } from '../engine/contentGenerator/signIn.ts';
import { isAuthType } from '../models/authType.ts';
import { selectModel } from '../models/modelSwitch.ts';
import { recordedRouteMatches } from '../sessions/recording/sessionModelRecord.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';
import type { Config } from './config.ts';

/**
 * A session goes on with the model that it had, unless the command line names one. It goes on with the
 * one of the settings when its own is no longer to be had, and says so.
 */
export async function restoreSessionModel(config: Config): Promise<void> {
  const models = config.getModelsConfig();
  const recorded = config.getChatRecordingService()?.getSessionModel();
  if (!recorded || models.isNamedForThisRun) return;
  const { modelId, authType, isRuntime } = recorded;
  const baseUrl = isRuntime ? undefined : (recorded.baseUrl ?? null);
  const isSameModel = modelId === config.getModel() && authType === config.getAuthType();
  if (isSameModel && recordedRouteMatches(recorded, config.getCurrentModelRegistryBaseUrl()))
    return;
  const keep = (reason: string) =>
    config.warnings.push(
      `This session used the model ${modelId}, ${reason}. It goes on with ${config.getModel()}.`,
    );
  if (!isAuthType(authType)) return void keep('which this version does not know');
  const entry = models.getResolvedModel(authType, modelId, baseUrl);
  if (isSameModel && !entry) return;
  const isListed = isRuntime || entry !== undefined;
  if (!isListed || !recordedRouteMatches(recorded, entry?.registryBaseUrl)) {
    return void keep('which is not among your models any more');
  }
  try {
    if (config.getContentGenerator()) {
      await switchModel(config, authType, modelId, { baseUrl, requireCachedCredentials: true });
    } else selectModel(models, { authType, modelId, baseUrl }, process.env);
    // The head of the screen was drawn before the session was read.
    if (config.isInteractive()) {
      config.warnings.push(`This session goes on with its own model, ${modelId}.`);
    }
  } catch (error) {
    keep(`which can't be used now: ${getErrorMessage(error)}`);
  }
}
