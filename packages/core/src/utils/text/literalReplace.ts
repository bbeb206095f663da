/** Replaces every occurrence. `$` means nothing special in either text. */
export function safeLiteralReplace(text: string, oldText: string, newText: string): string {
  return oldText ? text.replaceAll(oldText, () => newText) : text;
}
