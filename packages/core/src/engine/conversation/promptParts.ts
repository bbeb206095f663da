/** What becomes of a typed prompt before the model gets it, whichever front end took it. */
import type { Config } from '../../config/config.ts';
import { WorkflowKeywordEvent } from '../../telemetry/events/toolEvents.ts';
import { logWorkflowKeyword } from '../../telemetry/loggers.ts';
import { reportSafely } from '../../telemetry/reportSafely.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { isSupportedImageMimeType } from '../../utils/files/imageTypes.ts';
import type { Part, PartUnion } from '../content/contentTypes.ts';
import { partToString, toParts } from '../content/parts.ts';

export async function preparePromptParts(
  given: readonly Part[],
  displayText: string | undefined,
  config: Config,
): Promise<Part[]> {
  const parts = removeUnsupportedImages(given);
  const registry = config.getToolRegistry();
  const hasWorkflows = registry?.getAllToolNames().includes(ToolNames.WORKFLOW);
  if (!hasWorkflows || !mentionsWorkflow(displayText ?? partToString(parts))) return parts;
  reportSafely(() => logWorkflowKeyword(config, new WorkflowKeywordEvent()));
  // Its description is long, so that most conversations do without.
  registry?.revealDeferredTool(ToolNames.WORKFLOW);
  await config.getLlmClient()?.setTools();
  return [...parts, { text: buildWorkflowSteeringNotice() }];
}

export interface ImageCheck {
  hasImages: boolean;
  hasUnsupportedFormats: boolean;
  unsupportedMimeTypes: string[];
}

export function checkImageFormatsSupport(content: PartUnion): ImageCheck {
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
    return !type || isSupportedImageMimeType(type);
  });
}

function getImageType({ inlineData, fileData }: Part): string | undefined {
  return [fileData?.mimeType, inlineData?.mimeType].find(type => type?.startsWith('image/'));
}

/** As a wish for how to work. Most prompts with the word are about files of that name. */
export function mentionsWorkflow(prompt: string): boolean {
  return /\b(?:as|by|through|use|using|with) an? workflow\b(?! file)/i.test(prompt);
}

export function buildWorkflowSteeringNotice(): string {
  return 'The user\'s message includes the "workflow" keyword. If this request benefits from orchestrating multiple steps or subagents, strongly prefer the Workflow tool — author a script using phase(), log(), agent(), and parallel()/pipeline() — over ad-hoc sequential tool calls. If a workflow is not a good fit for this request, proceed normally.';
}
