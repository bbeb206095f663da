/*
 * Finds the prices of a model in the user's provider lists, works out a cost from token counts and
 * formats it.
 */
import type { ModelPricing, ModelProviders } from '@tarn-code/core/models/modelRegistry';
import { readMember } from '@tarn-code/core/utils/json/members';

/** In the currency of the prices; nothing where there is no price, which is not the same as 0. */
export function calculateCost(
  inputTokens: number,
  outputTokens: number,
  pricing: ModelPricing | undefined,
): number | undefined {
  // Turns null into undefined as well, so one check below covers both.
  const input = pricing?.inputPerMillionTokens ?? undefined;
  const output = pricing?.outputPerMillionTokens ?? undefined;
  if (input === undefined && output === undefined) return undefined;
  if (inputTokens <= 0 && outputTokens <= 0) return undefined;
  // A single missing price counts as 0. With 500,000 tokens in at 3 and 200,000 out at 15 it gives
  // 1.5 + 3 = 4.5.
  return (inputTokens / MILLION) * (input ?? 0) + (outputTokens / MILLION) * (output ?? 0);
}

const MILLION = 1_000_000;

/** What the user has written beside a model of his list. */
export function findPricing(
  modelProviders: ModelProviders | undefined,
  model: string,
): ModelPricing | undefined {
  for (const models of Object.values(modelProviders ?? {})) {
    for (const entry of Array.isArray(models) ? models : []) {
      const pricing = readMember(entry, 'pricing');
      // An entry without pricing is passed over, so a later one with the same id can still match.
      if (readMember(entry, 'id') !== model || pricing === undefined) continue;
      const price = (name: keyof ModelPricing) => {
        const value = readMember(pricing, name);
        return typeof value === 'number' && value >= 0 ? { [name]: value } : {};
      };
      return { ...price('inputPerMillionTokens'), ...price('outputPerMillionTokens') };
    }
  }
  return undefined;
}

export function formatCost(cost: number): string {
  // A cost of 0.004 gives "<0.01", but 0 gives "0.00".
  return cost < 0.01 && cost > 0 ? '<0.01' : cost.toFixed(2);
}
