import { COMMANDS, SUBSCRIPTS, SUPERSCRIPTS } from './latexTables.ts';

/** A formula as plain text, as far as characters exist for it. The rest stays as it was written. */
export function renderInlineLatex(input: string, depth = 0): string {
  const trimmed = input.trim();
  if (depth > MAX_DEPTH) return trimmed;
  const render = (group: string | undefined) => renderInlineLatex(group ?? '', depth + 1);

  let text = replaceBraceCommand(trimmed, 'frac', 2, ([over, under]) => {
    return `${render(over)}/${render(under)}`;
  });
  text = replaceBraceCommand(text, 'sqrt', 1, ([radicand]) => `√(${render(radicand)})`);
  for (const command of TEXT_COMMANDS) {
    text = replaceBraceCommand(text, command, 1, ([content]) => content ?? '');
  }
  return text
    .replace(RAISED, (found, group?: string, single?: string) =>
      toCharacters(SUPERSCRIPTS, group ?? single ?? '', found),
    )
    .replace(LOWERED, (found, group?: string, single?: string) =>
      toCharacters(SUBSCRIPTS, group ?? single ?? '', found),
    )
    .replace(COMMAND, (found, name: string) =>
      Object.hasOwn(COMMANDS, name) ? (COMMANDS[name] ?? found) : found,
    )
    .replace(/\\(?:left|right)\./g, '')
    .replace(/\\(?:left|right)(?![a-z])/gi, '')
    .replaceAll('\\,', ' ')
    .replace(/\s+/g, ' ')
    .trim();
}

/** Formulas that go deeper are not written for people. */
const MAX_DEPTH = 8;

/** They only change the letters, which a terminal can't. */
const TEXT_COMMANDS = ['text', 'mathrm', 'mathbf', 'mathit', 'mathcal', 'mathbb', 'operatorname'];

const RAISED = /(?<!\\)\^(?:\{([^{}]*)\}|([A-Za-z0-9+\-=()]))/g;
const LOWERED = /(?<!\\)_(?:\{([^{}]*)\}|([A-Za-z0-9+\-=()]))/g;
const COMMAND = /\\([A-Za-z]+|[{}%&_#$;:!])/g;

/** Half a raised text would mean something else, so it is all or nothing. */
function toCharacters(
  table: Readonly<Record<string, string>>,
  text: string,
  found: string,
): string {
  const characters = Array.from(text, character => table[character]);
  if (characters.every(character => character !== undefined)) return characters.join('');
  const sign = found.charAt(0);
  return text.length === 1 ? `${sign}${text}` : `${sign}(${text})`;
}

/**
 * Replaces each `\name{…}{…}`. Without all of its groups directly behind it, a command stays as it is.
 */
export function replaceBraceCommand(
  input: string,
  name: string,
  groupCount: number,
  render: (groups: readonly string[]) => string,
): string {
  const command = `\\${name}`;
  let result = '';
  let position = 0;
  for (;;) {
    const start = input.indexOf(command, position);
    if (start < 0) return result + input.slice(position);
    const groups: string[] = [];
    let end = start + command.length;
    while (groups.length < groupCount) {
      const group = findBalancedGroup(input, end);
      if (!group) break;
      groups.push(group.content);
      end = group.end;
    }
    const isComplete = groups.length === groupCount;
    if (!isComplete) end = start + command.length;
    result += input.slice(position, start) + (isComplete ? render(groups) : command);
    position = end;
  }
}

/** The group that an opening brace begins; `end` is behind its closing brace. */
export function findBalancedGroup(
  input: string,
  start: number,
): { content: string; end: number } | undefined {
  if (input[start] !== '{') return undefined;
  let depth = 0;
  for (let index = start; index < input.length; index++) {
    const character = input[index];
    if (character === '\\') index++;
    else if (character === '{') depth++;
    else if (character === '}' && --depth === 0) {
      return { content: input.slice(start + 1, index), end: index + 1 };
    }
  }
  return undefined;
}
