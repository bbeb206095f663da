/*
 * Lets a second model describe images that the main model can't take, and puts its text in their
 * place. `runVisionBridge` picks the images that may be sent, builds the prompt, asks through
 * `askModel` and turns the answer, a failure or a cancellation into one kind of result. The two
 * share a small `progress` object, which tells whether images have left even when the request
 * throws. The exported `visionBridge` bundles these functions with the notices for the scheduler's
 * interface.
 */
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getCurrentModalities } from '../../models/currentModalities.ts';
import type { VisionModelSelection } from '../../models/modelChoice.ts';
import { subagentNameContext } from '../../runtime/asyncContexts.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { getResponseText } from '../content/content.ts';
import type { Part } from '../content/contentTypes.ts';
import { approxBase64Bytes } from '../content/inlineMedia.ts';
import { createRuntimeContentGeneratorView } from '../contentGenerator/runtimeContentGenerator.ts';
import { retryModelCall } from '../retry/retryLoop.ts';
import type { VisionBridge, VisionConfig } from '../scheduler/toolResultImages.ts';
import {
  buildIntentPart,
  buildInterpretationBlock,
  failure,
  formatFullTurnVisionNotice,
  formatVisionBridgeNotice,
  getEndpointHost,
  inferPdfSourceContext,
  isImagePart,
  type PdfSourceContext,
  replaceImagesWithText,
  type VisionBridgeResult,
} from './bridgeTexts.ts';

/** Only for a main model that takes no images, and only when another one is there for them. */
export function shouldRunVisionBridge(config: VisionConfig): boolean {
  return !getCurrentModalities(config).image && config.getDefaultVisionBridgeModel() !== undefined;
}

/** Has another model describe the images. Never throws. */
export async function runVisionBridge(
  config: VisionConfig,
  images: Part[],
  signal: AbortSignal,
  intent: string,
  pdf?: PdfSourceContext,
): Promise<VisionBridgeResult> {
  // Size is checked before the count is cut, so an image that is too large doesn't use up one of
  // the eight places.
  const sent = images.filter(isSendable).slice(0, MAX_IMAGES);
  // Counts images only; other parts in the list are neither sent nor reported as omitted.
  const omittedCount = images.filter(isImagePart).length - sent.length;
  const model = config.getDefaultVisionBridgeModel();
  if (!model) return failure('no vision model is configured', images, omittedCount);
  const origin = { modelId: model.id, modelEndpoint: getEndpointHost(model.baseUrl) };
  if (sent.length === 0) {
    return failure('the images are too large to be sent', images, omittedCount, origin);
  }

  // A context given by the caller wins. Otherwise the names of the images that are really sent
  // decide, so an omitted page in the middle breaks the run.
  const source = pdf ?? inferPdfSourceContext(sent);
  // An object rather than a return value, because `askModel` may throw after the images have left
  // and the `catch` below still has to know.
  const progress = { egressOccurred: false };
  try {
    // Stands inside the `try`, so a signal that is already aborted ends as a skipped run with
    // nothing sent.
    signal.throwIfAborted();
    const parts = [{ text: buildIntentPart(intent, source, sent) }, ...sent];
    const text = await askModel(config, model, parts, signal, progress);
    // An empty answer counts as a failure, or the images would be replaced by a description that
    // says nothing.
    if (!text) {
      const reason = 'the vision model gave no description';
      return failure(reason, images, omittedCount, { ...origin, ...progress });
    }
    const count = sent.length;
    const block = buildInterpretationBlock(model.id, text, count, omittedCount, source);
    return {
      ...origin,
      ...progress,
      status: 'success',
      applied: true,
      convertedCount: count,
      omittedCount,
      parts: replaceImagesWithText(images, block),
    };
  } catch (error) {
    const outcome = { ...origin, ...progress };
    // Looks at the caller's signal only. A timeout aborts just the combined signal in `askModel`,
    // so it is reported as a failure and not as a cancellation by the user.
    if (signal.aborted) {
      const counts = { convertedCount: 0, omittedCount };
      return { ...outcome, ...counts, status: 'skipped', applied: false, parts: [] };
    }
    log.warn('The vision model could not be asked:', error);
    // What a provider says about its failure is nothing for the conversation.
    const noteReason = 'the vision model request failed';
    return failure(getErrorMessage(error), images, omittedCount, { ...outcome, noteReason });
  }
}

/** Names the model for a turn that moves to it. */
export function getFullTurnVisionModelSelector({ authType, id }: VisionModelSelection): string {
  // Gives, for example, `openai:eye`.
  return `${authType}:${id}`;
}

export const visionBridge: VisionBridge = {
  shouldRunVisionBridge,
  runVisionBridge,
  getFullTurnVisionModelSelector,
  formatVisionBridgeNotice,
  formatFullTurnVisionNotice,
};

/**
 * Gives the trimmed answer, or an empty string when there is no text. Errors, aborts and the
 * timeout are left to the caller.
 */
async function askModel(
  config: VisionConfig,
  { id, authType, baseUrl }: VisionModelSelection,
  parts: Part[],
  signal: AbortSignal,
  progress: { egressOccurred: boolean },
): Promise<string> {
  const overrides = { authType, baseUrl };
  const view = await createRuntimeContentGeneratorView(config, config, id, overrides);
  const { contentGenerator, contentGeneratorConfig } = view;
  // The user may have chosen one of which nothing is known. Without the pictures it would invent them.
  contentGeneratorConfig.modalities = { ...contentGeneratorConfig.modalities, image: true };
  // Made once, outside the retried function, so the 60 seconds cover all attempts together and not
  // each one.
  const limited = AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]);
  const request = {
    model: id,
    contents: [{ role: 'user' as const, parts }],
    config: { abortSignal: limited },
  };
  const response = await retryModelCall(
    () => {
      // Set before the call, since a request that fails may already have delivered the images. It
      // is never set back, so a later failed attempt can't hide an earlier one.
      progress.egressOccurred = true;
      return subagentNameContext.run(PURPOSE, () =>
        contentGenerator.generateContent(request, PURPOSE),
      );
    },
    { config, model: id, promptId: PURPOSE, authType, signal: limited, maxAttempts: 3 },
  );
  return getResponseText(response)?.trim() ?? '';
}

/**
 * Inline data is measured by its approximate decoded size. An image given by reference has no data
 * here to measure and passes.
 */
function isSendable(part: Part): boolean {
  if (!isImagePart(part)) return false;
  return !part.inlineData || approxBase64Bytes(part.inlineData.data) <= MAX_IMAGE_BYTES;
}

const PURPOSE = 'vision-bridge';
const MAX_IMAGES = 8;
/**
 * Applies to each image by itself, not to their sum.
 */
const MAX_IMAGE_BYTES = 9 * 1024 * 1024;
const TIMEOUT_MS = 60_000;
const log = createDebugLogger('VISION_BRIDGE');
