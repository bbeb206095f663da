/** The share of their words that two texts have in common, from 0 to 1. */
export function measureWordSimilarity(a: string, b: string): number {
  const ofA = toWords(a);
  const ofB = toWords(b);
  const all = new Set([...ofA, ...ofB]);
  const common = [...ofA].filter(word => ofB.has(word)).length;
  return all.size === 0 ? 1 : Math.round((100 * common) / all.size) / 100;
}

function toWords(text: string): Set<string> {
  return new Set(text.toLowerCase().match(/[\p{L}\p{M}\p{N}]+/gu));
}
