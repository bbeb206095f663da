import type { Config } from '../../config/config.ts';
import type { Part } from '../content/contentTypes.ts';
import { isImagePart, type VisionBridgeResult } from '../visionBridge/bridgeTexts.ts';

export interface DescribedImages {
  parts: Part[];
  /** What the user has to know: where the pictures went. */
  notice?: string;
  result?: VisionBridgeResult;
}

/** For a model that takes no pictures another one describes them, in the light of the question. */
export async function describeImages(
  parts: Part[],
  config: Config,
  question: string,
  signal: AbortSignal,
): Promise<DescribedImages> {
  const bridge = config.getVisionBridge();
  const images = parts.filter(isImagePart);
  if (images.length === 0 || !bridge?.shouldRunVisionBridge(config)) return { parts };
  const result = await bridge.runVisionBridge(config, images, signal, question);
  const first = parts.findIndex(isImagePart);
  const notice = bridge.formatVisionBridgeNotice(result);
  return {
    parts: parts.flatMap((part, index) => {
      if (index === first) return result.parts;
      return isImagePart(part) ? [] : part;
    }),
    ...(notice && { notice }),
    result,
  };
}
