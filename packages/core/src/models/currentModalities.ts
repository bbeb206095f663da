import type { Config } from '../config/config.ts';
import { getRuntimeContentGenerator } from '../runtime/asyncContexts.ts';
import { defaultModalities, type InputModalities } from './modelModalities.ts';

/** What the model takes that answers in the current flow: a subagent may have one of its own. */
export function getCurrentModalities(
  config: Pick<Config, 'getContentGeneratorConfig' | 'getModel'>,
): InputModalities {
  const generator =
    getRuntimeContentGenerator()?.contentGeneratorConfig ?? config.getContentGeneratorConfig();
  return generator?.modalities ?? defaultModalities(generator?.model ?? config.getModel());
}
