/** Small scans over shell text that need no full reading of it. */

/** `{a,b}` and `{1..5}`. Quotes are not regarded. */
export function hasShellBraceExpansion(text: string): boolean {
  let depth = 0;
  let followsDot = false;
  for (const character of text) {
    if (character === '{' || character === '}') {
      depth = character === '{' ? depth + 1 : Math.max(0, depth - 1);
      followsDot = false;
    } else if (depth > 0) {
      if (character === ',' || (character === '.' && followsDot)) return true;
      followsDot = character === '.';
    }
  }
  return false;
}

/** Just behind the first delimiter that no backslash escapes, or -1. */
export function scanDelimitedSection(script: string, start: number, delimiter: string): number {
  for (let index = start; index < script.length; index++) {
    if (script[index] === '\\') index++;
    else if (script[index] === delimiter) return index + 1;
  }
  return -1;
}
