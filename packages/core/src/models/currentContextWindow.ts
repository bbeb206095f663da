import type { ContentGeneratorConfig } from '../engine/contentGenerator/contentGeneratorConfig.ts';
import { getRuntimeContentGenerator } from '../runtime/asyncContexts.ts';
import { tokenLimit } from './tokenLimits.ts';

/** The tokens of the model that answers in the current flow: a subagent may have one of its own. */
export function getCurrentContextWindow(config: {
  getModel(): string;
  getContentGeneratorConfig(): ContentGeneratorConfig | undefined;
}): number {
  const generator =
    getRuntimeContentGenerator()?.contentGeneratorConfig ?? config.getContentGeneratorConfig();
  return generator?.contextWindowSize || tokenLimit(generator?.model ?? config.getModel());
}
