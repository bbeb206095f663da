/**
 * Finds injections from left to right by trigger and counts braces to find where each one ends.
 * `startIndex` points at the trigger, so slicing the prompt from `startIndex` to `endIndex` gives
 * the whole injection, while `content` is only the trimmed inside.
 */
export interface Injection {
  content: string;
  startIndex: number;
  /** Behind the closing brace. */
  endIndex: number;
}

/** What stands between a trigger such as `@{` and the brace that closes it. */
export function extractInjections(
  prompt: string,
  trigger: string,
  contextName?: string,
): Injection[] {
  const injections: Injection[] = [];
  let position = 0;
  for (;;) {
    const startIndex = prompt.indexOf(trigger, position);
    if (startIndex < 0) return injections;
    const contentStart = startIndex + trigger.length;
    const endIndex = findClosingBrace(prompt, contentStart);
    // One unclosed injection fails the whole prompt; those found before it are not returned.
    if (endIndex === undefined) {
      const context = contextName === undefined ? '' : ` in command '${contextName}'`;
      throw new Error(
        `Invalid syntax${context}: Unclosed injection starting at index ${startIndex} ('${trigger}'). Ensure braces are balanced. Paths or commands with unbalanced braces are not supported directly.`,
      );
    }
    const content = prompt.slice(contentStart, endIndex - 1).trim();
    injections.push({ content, startIndex, endIndex });
    // The search goes on behind the closing brace, so a trigger nested in an injection stays part
    // of its content.
    position = endIndex;
  }
}

/** Braces count whatever is around them. */
function findClosingBrace(text: string, start: number): number | undefined {
  // The trigger has already taken the opening brace. In `!{a{b}}` the depth goes 1, 2, 1, 0.
  let depth = 1;
  for (let index = start; index < text.length; index++) {
    if (text[index] === '{') depth++;
    else if (text[index] === '}' && --depth === 0) return index + 1;
  }
  return undefined;
}
