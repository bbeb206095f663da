/** What becomes of a submitted prompt before the model gets it. */
import type { Part, PartUnion } from '@tarn-code/core/engine/content/contentTypes';
import { toParts } from '@tarn-code/core/engine/content/parts';
import { isSupportedImageMimeType } from '@tarn-code/core/utils/files/imageTypes';

export interface QueuedUserMessage {
  /** What goes to the model. */
  text: string;
  /** As the user typed it, before any expansion. */
  submittedPrompt?: string;
  /**
   * The first message's key becomes the `turnKey` of the joined turn.
   */
  key: string;
}

export interface AggregatedUserTurn {
  kind: 'user';
  modelText: string;
  turnKey: string;
  submittedPrompt: string;
}

/** Several waiting prompts become one turn. */
export function aggregateUserMessages(messages: readonly QueuedUserMessage[]): AggregatedUserTurn {
  // A blank line joins the texts in queue order. Without a `submittedPrompt` the `text` stands in
  // for it, and an empty list gives empty strings, the key included.
  return {
    kind: 'user',
    modelText: messages.map(({ text }) => text).join('\n\n'),
    submittedPrompt: messages
      .map(({ text, submittedPrompt }) => submittedPrompt ?? text)
      .join('\n\n'),
    turnKey: messages[0]?.key ?? '',
  };
}

export interface ImageCheck {
  hasImages: boolean;
  hasUnsupportedFormats: boolean;
  /**
   * One entry for each refused image, so a type may repeat.
   */
  unsupportedMimeTypes: string[];
}

export function checkImageFormatsSupport(content: PartUnion): ImageCheck {
  // A part without an image type becomes an empty array, which `flatMap` drops.
  const types = toParts(content).flatMap(part => getImageType(part) ?? []);
  const unsupportedMimeTypes = types.filter(type => !isSupportedImageMimeType(type));
  return {
    hasImages: types.length > 0,
    hasUnsupportedFormats: unsupportedMimeTypes.length > 0,
    unsupportedMimeTypes,
  };
}

/** The provider would refuse the whole request because of them. */
export function removeUnsupportedImages(parts: readonly Part[]): Part[] {
  return parts.filter(part => {
    const type = getImageType(part);
    // Text and files of other kinds have no image type and stay.
    return !type || isSupportedImageMimeType(type);
  });
}

function getImageType({ inlineData, fileData }: Part): string | undefined {
  // Both are tested, since a `fileData` of another type must not hide an image in `inlineData`.
  return [fileData?.mimeType, inlineData?.mimeType].find(type => type?.startsWith('image/'));
}

export function mentionsWorkflow(prompt: string): boolean {
  // Whole word in any case: `Workflow` and `my-workflow` match, `workflows` does not.
  return /\bworkflow\b/i.test(prompt);
}

export function buildWorkflowSteeringNotice(): string {
  return 'The user\'s message includes the "workflow" keyword. If this request benefits from orchestrating multiple steps or subagents, strongly prefer the Workflow tool — author a script using phase(), log(), agent(), and parallel()/pipeline() — over ad-hoc sequential tool calls. If a workflow is not a good fit for this request, proceed normally.';
}
