/** A long paste stands in the input as one short placeholder until the prompt is submitted. */

/** From each placeholder to its text. */
export type PendingPastes = ReadonlyMap<string, string>;

export function expandPendingPastePlaceholders(
  value: string,
  pendingPastes: PendingPastes,
): string {
  if (pendingPastes.size === 0) return value;
  // Of two that begin alike the longer one is meant.
  const placeholders = [...pendingPastes.keys()].sort((one, other) => other.length - one.length);
  const pattern = new RegExp(placeholders.map(escapeRegExp).join('|'), 'g');
  return value.replace(pattern, placeholder => pendingPastes.get(placeholder) ?? placeholder);
}

function escapeRegExp(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');
}

export function isLargePaste(text: string): boolean {
  return text.length > MAX_PASTED_CHARACTERS || countLines(text) > MAX_PASTED_LINES;
}

const MAX_PASTED_LINES = 10;
const MAX_PASTED_CHARACTERS = 1_000;

/** A break at the end begins no line. */
function countLines(text: string): number {
  return text.replace(/(?:\r\n?|\n)$/, '').split(/\r\n?|\n/).length;
}

/** The pastes of one prompt. */
export class PasteStore {
  readonly pastes = new Map<string, string>();

  /** Keeps the text as it came and gives what is shown in its place. */
  add(text: string): string {
    const known = [...this.pastes].find(([, paste]) => paste === text);
    if (known) return known[0];
    const count = countLines(text);
    const length = count === 1 ? `${text.length} characters` : `${count} lines`;
    const placeholder = `[Pasted text #${this.pastes.size + 1}, ${length}]`;
    this.pastes.set(placeholder, text);
    return placeholder;
  }

  expand(value: string): string {
    return expandPendingPastePlaceholders(value, this.pastes);
  }
}
