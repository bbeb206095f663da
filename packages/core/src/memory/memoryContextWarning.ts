/*
 * Estimates how much of the model's context window the always loaded text takes, and gives a
 * warning above a tenth of it. Otherwise, or when no window size is known, the result is
 * undefined.
 */
import type { ContentGeneratorConfig } from '../engine/contentGenerator/contentGeneratorConfig.ts';
import type { ModelsConfig } from '../models/modelsConfig.ts';
import { knownInputTokenLimit } from '../models/tokenLimits.ts';

interface ModelInUse {
  getModel(): string;
  getModelsConfig(): ModelsConfig;
  getContentGeneratorConfig(): ContentGeneratorConfig | undefined;
}

/** Warns of texts that go with every request and leave little room for the conversation. */
export function buildMemoryContextWarning(config: ModelInUse, text: string): string | undefined {
  // The configured sizes come before the known limit of the model; a 0 among them is not skipped
  // and ends in no warning.
  const window =
    config.getContentGeneratorConfig()?.contextWindowSize ??
    config.getModelsConfig().getGenerationConfig().contextWindowSize ??
    knownInputTokenLimit(config.getModel());
  if (!window || window <= 0 || text === '') return undefined;
  const tokens = Math.ceil(text.length / CHARACTERS_PER_TOKEN);
  // With a window of 200,000 the limit is 20,000 tokens: 80,000 characters just fit, while 80,001
  // round up to 20,001 tokens and warn.
  if (tokens <= Math.floor(window * WARNING_RATIO)) return undefined;
  const percent = Math.round(WARNING_RATIO * 100);
  return `Warning: Loaded always-on context (TARN.md context files + auto-memory) uses about ${format(tokens)} tokens, more than ${percent}% of this model's ${format(window)} token context window. Consider trimming long always-loaded context or moving details into on-demand files.`;
}

function format(value: number): string {
  return value.toLocaleString('en-US');
}

const CHARACTERS_PER_TOKEN = 4;
const WARNING_RATIO = 0.1;
