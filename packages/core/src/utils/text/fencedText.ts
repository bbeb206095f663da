/** Foreign text as a block that no line of it can close. */
export function fenceText(given: string): string {
  // Else a page could make the fence longer than its text.
  const text = given.replace(/(`{50})`+/g, '$1');
  const runs = text.match(/`{3,}/g) ?? [];
  const fence = '`'.repeat(runs.reduce((length, run) => Math.max(length, run.length + 1), 3));
  return `${fence}\n${text}\n${fence}`;
}
