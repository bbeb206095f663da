import { STRUCTURE_WORDS } from '../commands/commandSplitting.ts';
import type { ShellToken } from '../commands/shellTokens.ts';
import type { LineVariables } from './lineWords.ts';

interface ForLoop {
  variable: string;
  start: number;
  end: number;
}

/** The loops of a line. Each `done` ends one, also that of `echo done`: too early is the safe side. */
export function findForLoops(tokens: readonly ShellToken[]): ForLoop[] {
  const open: ForLoop[] = [];
  const found: ForLoop[] = [];
  let beginsCommand = true;
  for (const [index, { kind, text, start }] of tokens.entries()) {
    const next = tokens[index + 1]?.text ?? '';
    if (kind === 'word' && text === 'done') {
      const loop = open.pop();
      if (loop) found.push({ ...loop, end: start });
    } else if (kind === 'word' && beginsCommand && /^(?:for|while|until|select)$/.test(text)) {
      // `(while)` is a pattern of `case`.
      if (!/^[)|]$/.test(next)) open.push({ variable: text === 'for' ? next : '', start, end: 0 });
    }
    beginsCommand = kind === 'control' || (beginsCommand && STRUCTURE_WORDS.has(text));
  }
  return found;
}

/**
 * Outside of its loop a variable may be empty, since the loop may never have run, and so may any that
 * `read` has set. `$x/.ssh` is another folder then.
 */
export function addEmptyValues(
  variables: LineVariables,
  loops: readonly ForLoop[],
  position: number,
): LineVariables {
  const isInside = (name: string) =>
    loops.some(
      ({ variable, start, end }) => variable === name && start < position && position < end,
    );
  return new Map(
    [...variables].map(([name, values]) => [name, isInside(name) ? values : [...values, '']]),
  );
}
