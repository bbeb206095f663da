import type { ContentGeneratorConfig } from '../engine/contentGenerator/contentGeneratorConfig.ts';
import { getRuntimeContentGenerator } from '../runtime/asyncContexts.ts';
import { defaultModalities, type InputModalities } from './modelModalities.ts';

/** What the model takes that answers in the current flow: a subagent may have one of its own. */
export function getCurrentModalities(config: {
  getModel(): string;
  getContentGeneratorConfig(): ContentGeneratorConfig | undefined;
}): InputModalities {
  const generator =
    getRuntimeContentGenerator()?.contentGeneratorConfig ?? config.getContentGeneratorConfig();
  return generator?.modalities ?? defaultModalities(generator?.model ?? config.getModel());
}
