/** Roughly how many tokens a text costs: four ASCII characters share one, others take more than one. */
export function estimateTextTokens(text: string): number {
  let ascii = 0;
  for (let index = 0; index < text.length; index++) {
    if (text.charCodeAt(index) < 128) ascii++;
  }
  return Math.ceil(ascii / 4 + (text.length - ascii) * 1.1);
}
