import type { Config } from '../../config/config.ts';
import { hasSmallWindow } from '../../models/smallWindow.ts';
import { getCoreSystemPrompt } from '../prompts/coreSystemPrompt.ts';
import { resolveInteractionMode } from '../prompts/interactionMode.ts';
import {
  assembleSystemPrompt,
  getCustomSystemPrompt,
  resolveMainSessionOutputStyle,
} from '../prompts/systemPromptLayers.ts';

export function getMainSessionBaseSystemPrompt(config: Config): string {
  const override = config.getSystemPrompt();
  if (override) return getCustomSystemPrompt(override);
  return getCoreSystemPrompt({
    model: config.getModel(),
    interactionMode: resolveInteractionMode(config),
    outputStyle: resolveMainSessionOutputStyle(config),
    // A small model is better off without the list, and finds the tool when it is asked for one.
    todoWriteEnabled: config.isTodoWriteEnabled() && !hasSmallWindow(config),
  });
}

/** Also notes the steady layers on the session, for agents that share the beginning. */
export function buildMainSessionSystemInstruction(config: Config, gitStatus?: string): string {
  const stable = {
    base: getMainSessionBaseSystemPrompt(config),
    contextFiles: config.getUserMemory(),
    appendPrompt: config.getAppendSystemPrompt(),
  };
  config.setStaticSystemPrefix(assembleSystemPrompt(stable));
  return assembleSystemPrompt({ ...stable, gitStatus, autoMemory: config.getAutoMemoryPrompt() });
}
