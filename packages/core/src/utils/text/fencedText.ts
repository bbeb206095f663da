/** Foreign text as a block that no line of it can close. */
export function fenceText(text: string): string {
  const runs = text.match(/`{3,}/g) ?? [];
  const fence = '`'.repeat(runs.reduce((length, run) => Math.max(length, run.length + 1), 3));
  return `${fence}\n${text}\n${fence}`;
}
