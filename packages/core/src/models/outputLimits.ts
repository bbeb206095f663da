import { normalize } from './modelKey.ts';

/** How many tokens a model can write in one answer, when its maker's figure is known. */
export function knownOutputTokenLimit(modelId: string): number | undefined {
  const key = normalize(modelId);
  return OUTPUT_TOKEN_LIMITS.find(([prefix]) => key.startsWith(prefix))?.[1];
}

/** By prefix of the normalised id; the first match decides. */
const OUTPUT_TOKEN_LIMITS: ReadonlyArray<readonly [prefix: string, tokens: number]> = [
  ['claude-opus-4-5', 64_000],
  ['claude-opus-4-6', 128_000],
  ['claude-opus-4-7', 128_000],
  ['claude-opus-4-8', 128_000],
  ['claude-opus-4', 32_000],
  ['claude-sonnet-4-6', 128_000],
  ['claude-sonnet-4', 64_000],
  ['claude-haiku-4', 64_000],
  ['claude-3-7-sonnet', 64_000],
  ['claude-3-5', 8_192],
  ['claude-3', 4_096],
  ['claude-', 128_000],
  ['deepseek-reasoner', 65_536],
  ['deepseek-flash', 65_536],
  ['deepseek-v4', 65_536],
  ['deepseek', 8_192],
  ['glm-4.5', 98_304],
  ['glm', 131_072],
  ['minimax-m', 131_072],
  ['kimi-k2', 32_768],
];
