import type { Content, Part } from '../content/contentTypes.ts';
import { replaceNestedImages, type VisionConfig } from '../scheduler/toolResultImages.ts';
import { isImagePart } from '../visionBridge/bridgeTexts.ts';
import type { ModelRoute } from './modelRoute.ts';

/**
 * Pictures stay in the history when a model that sees has answered before. One that doesn't would be
 * told that no tool can read them, though another model is there to look at them. Only the request
 * changes: the next model may see them again.
 */
export function describeUnseenPictures(
  contents: Content[],
  config: Pick<VisionConfig, 'getVisionBridge' | 'getDefaultVisionBridgeModel'>,
  { takesPictures }: ModelRoute,
): Content[] {
  if (takesPictures || !config.getVisionBridge() || !config.getDefaultVisionBridgeModel()) {
    return contents;
  }
  return contents.map(content => {
    const parts = content.parts?.map(describeUnseen);
    return parts?.some((part, index) => part !== content.parts?.[index])
      ? { ...content, parts }
      : content;
  });
}

function describeUnseen(part: Part): Part {
  return isImagePart(part) ? { text: NOTE } : replaceNestedImages(part, NOTE);
}

const NOTE =
  "[Here was a picture that another model has seen. You can't see it. If you need it, get it again in the same way, or ask the user for it: it will then be looked at for you.]";
