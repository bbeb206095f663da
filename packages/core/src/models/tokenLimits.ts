import { normalize } from './modelKey.ts';

/** What a model is taken to hold when nothing is known of it. */
export const DEFAULT_CONTEXT_WINDOW = 131_072;

/** The context window of a model in tokens; a usual one for ids that the table doesn't know. */
export function tokenLimit(modelId: string | undefined): number {
  return findLimits(modelId)?.[1] ?? DEFAULT_CONTEXT_WINDOW;
}

/** How many tokens a request may send to a model, when its maker's figure is known. */
export function knownInputTokenLimit(modelId: string | undefined): number | undefined {
  const limits = findLimits(modelId);
  return limits && (limits[2] ?? limits[1]);
}

function findLimits(modelId: string | undefined): Limits | undefined {
  const key = normalize(modelId);
  // Long model lists ask for every entry: looking up prefixes beats comparing with each row.
  for (let end = key.length; end > 0; end--) {
    const limits = BY_PREFIX.get(key.slice(0, end));
    if (limits) return limits;
  }
  return undefined;
}

/** Prefix of the normalised id, context window, and the input limit where the maker gives a smaller one. */
type Limits = readonly [prefix: string, window: number, input?: number];

/** Figures published by the makers. */
export const MODEL_TOKEN_LIMITS: readonly Limits[] = [
  ['gpt-3.5-turbo', 16_385],
  ['gpt-4', 8_192],
  ['gpt-4-32k', 32_768],
  ['gpt-4-turbo', 128_000],
  ['gpt-4o', 128_000],
  ['chatgpt-4o', 128_000],
  ['gpt-4.1', 1_047_576],
  ['gpt-4.5', 128_000],
  ['gpt-5', 400_000, 272_000],
  ['gpt-5-chat', 128_000],
  ['gpt-5.1-chat', 128_000],
  ['gpt-5.2-chat', 128_000],
  ['gpt-5.3-chat', 128_000],
  ['gpt-5.3-codex-spark', 128_000],
  ['gpt-5.4', 1_050_000, 922_000],
  ['gpt-5.4-mini', 400_000, 272_000],
  ['gpt-5.4-nano', 400_000, 272_000],
  ['gpt-5.5', 1_050_000, 922_000],
  ['gpt-5.6', 1_050_000, 922_000],
  ['gpt-6', 1_050_000, 922_000],
  ['gpt-oss', 131_072],
  ['codex-mini', 200_000],
  ['o1', 200_000],
  ['o1-mini', 128_000],
  ['o3', 200_000],
  ['o4-mini', 200_000],

  ['claude-', 200_000],
  ['claude-instant', 100_000],
  ['claude-2', 100_000],
  ['claude-2.1', 200_000],
  ['claude-opus-4-6', 1_000_000],
  ['claude-opus-4-7', 1_000_000],
  ['claude-opus-4-8', 1_000_000],
  ['claude-opus-5', 1_000_000],
  ['claude-sonnet-4-6', 1_000_000],
  ['claude-sonnet-5', 1_000_000],
  ['claude-haiku-5', 1_000_000],
  ['claude-fable', 1_000_000],
  ['claude-mythos', 1_000_000],

  ['tarn', 131_072],
  ['coder-model', 131_072],

  ['deepseek', 131_072],
  ['deepseek-flash', 1_000_000],
  ['deepseek-v4-', 1_000_000],

  ['glm-4', 131_072],
  ['glm-4.5v', 65_536],
  ['glm-4.6', 200_000],
  ['glm-4.6v', 131_072],
  ['glm-4.7', 200_000],
  ['glm-5', 200_000],
  ['glm-5.2', 1_000_000],
  ['glm-5.3', 1_000_000],

  ['kimi', 131_072],
  ['kimi-k2', 262_144],
  ['kimi-k2-0711', 131_072],
  ['kimi-k3', 1_048_576],
  ['moonshot-v1-8k', 8_192],
  ['moonshot-v1-32k', 32_768],
  ['moonshot-v1-128k', 131_072],

  ['minimax-text', 1_000_000],
  ['minimax-m1', 1_000_000],
  ['minimax-m2', 204_800],
  ['minimax-m3', 1_000_000],

  ['mistral-7b', 32_768],
  ['mistral-small', 131_072],
  ['mistral-medium', 131_072],
  ['mistral-medium-3-5', 262_144],
  ['mistral-large', 131_072],
  ['mistral-large-4', 1_048_576],
  ['ministral', 131_072],
  ['mixtral', 32_768],
  ['open-mistral-nemo', 131_072],
  ['codestral', 256_000],
  ['devstral', 131_072],
  ['pixtral', 131_072],

  ['llama-2', 4_096],
  ['llama2', 4_096],
  ['llama-3', 8_192],
  ['llama3', 8_192],
  ['llama-3.1', 131_072],
  ['llama3.1', 131_072],
  ['llama-3.2', 131_072],
  ['llama3.2', 131_072],
  ['llama-3.3', 131_072],
  ['llama3.3', 131_072],
  ['llama-4-maverick', 1_048_576],
  ['llama-4-scout', 10_485_760],
  ['muse-spark', 1_048_576],

  ['mimo', 262_144],
  ['mimo-7b', 32_768],
  ['mimo-v2.5-', 1_000_000],
  ['mimo-v2.6-', 1_000_000],

  ['grok-3', 131_072],
  ['grok-4', 256_000],
  ['grok-4-fast', 2_000_000],
  ['grok-4-1-fast', 2_000_000],
  ['grok-4.1-fast', 2_000_000],
  ['grok-4.2', 1_000_000],
  ['grok-4.3', 1_000_000],
  ['grok-4.5', 500_000],
  ['grok-4.6', 500_000],
  ['grok-4.7', 500_000],
  ['grok-code-fast', 256_000],
];

const BY_PREFIX = new Map(MODEL_TOKEN_LIMITS.map(limits => [limits[0], limits]));
