import type { ContentGeneratorConfig } from '../engine/contentGenerator/contentGeneratorConfig.ts';
import { getRuntimeContentGenerator, turnModalitiesContext } from '../runtime/asyncContexts.ts';
import { defaultModalities, type InputModalities } from './modelModalities.ts';

/** What the model takes that answers in the current flow: a subagent or a turn may have its own. */
export function getCurrentModalities(config: {
  getModel(): string;
  getContentGeneratorConfig(): ContentGeneratorConfig | undefined;
}): InputModalities {
  const ofTurn = turnModalitiesContext.getStore();
  if (ofTurn) return ofTurn;
  const generator =
    getRuntimeContentGenerator()?.contentGeneratorConfig ?? config.getContentGeneratorConfig();
  return generator?.modalities ?? defaultModalities(generator?.model ?? config.getModel());
}
