import type { AuthType } from '../../models/authType.ts';
import type { VisionModelSelection } from '../../models/modelChoice.ts';
import type { AvailableModel } from '../../models/modelRegistry.ts';

/**
 * Chosen without being asked, the other model must not get images to a place where the
 * conversation doesn't go already: it has the same endpoint, or else the same way to sign in.
 */
export function selectVisionBridgeModel(
  primaryId: string,
  models: readonly AvailableModel[],
  authType?: AuthType,
  baseUrl?: string,
): VisionModelSelection | undefined {
  const model = models.find(
    candidate =>
      candidate.id !== primaryId &&
      isImageCapable(candidate) &&
      isAtEndpoint(candidate, authType, baseUrl) &&
      !hasAmbiguousRoute(candidate, models),
  );
  return (
    model && {
      id: model.id,
      authType: model.authType,
      ...(model.baseUrl && { baseUrl: model.baseUrl }),
      agentCapable: !model.visionOnly,
    }
  );
}

/** Whether what goes to the model stays with the provider of the conversation. */
export function isAtEndpoint(
  model: { authType?: AuthType; baseUrl?: string },
  authType: AuthType | undefined,
  baseUrl: string | undefined,
): boolean {
  if (baseUrl) return model.baseUrl === baseUrl;
  return authType !== undefined && model.authType === authType;
}

function isImageCapable(model: AvailableModel): boolean {
  if (model.fastOnly || model.voiceOnly || model.imageOnly) return false;
  return model.isVision || model.modalities?.image === true;
}

/** Requests name a model by its id and the way to sign in; two such entries can't be told apart. */
function hasAmbiguousRoute(model: AvailableModel, models: readonly AvailableModel[]): boolean {
  const { id, authType } = model;
  return models.some(other => other !== model && other.id === id && other.authType === authType);
}
