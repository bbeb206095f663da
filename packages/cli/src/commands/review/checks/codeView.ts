/** Looks at lines of JavaScript and TypeScript as code: what stands in texts and comments does not count. */

/** The same lines with blanks in the place of texts and comments. */
export function viewCode(lines: readonly string[]): string[] {
  const text = lines.join('\n');
  let view = '';
  // Templates hold code, which may hold templates: the depth of braces at which each goes on.
  const templates: number[] = [];
  let depth = 0;
  const blank = (end: number, at: number) => text.slice(at, end).replace(/[^\n]/g, ' ');
  for (let at = 0; at < text.length; ) {
    const character = text.charAt(at);
    const next = text.charAt(at + 1);
    if (character === '/' && (next === '/' || next === '*')) {
      const close = next === '/' ? text.indexOf('\n', at) : text.indexOf('*/', at + 2) + 2;
      const end = close <= at ? text.length : close;
      view += blank(end, at);
      at = end;
    } else if (character === '"' || character === "'") {
      let end = at + 1;
      while (end < text.length && text[end] !== character && text[end] !== '\n') {
        end += text[end] === '\\' ? 2 : 1;
      }
      view += character + blank(end, at + 1) + (text[end] === character ? character : '');
      at = text[end] === character ? end + 1 : end;
    } else if (character === '`' || (character === '}' && templates.at(-1) === depth)) {
      if (character === '}') templates.pop();
      let end = at + 1;
      while (end < text.length && text[end] !== '`' && !text.startsWith('${', end)) {
        end += text[end] === '\\' ? 2 : 1;
      }
      const isCode = text.startsWith('${', end);
      if (isCode) templates.push(depth);
      view += ` ${blank(end, at + 1)}${isCode ? '  ' : ' '}`;
      at = end + (isCode ? 2 : 1);
    } else {
      if (character === '{') depth++;
      else if (character === '}') depth--;
      view += character;
      at++;
    }
  }
  return view.split('\n');
}

export interface Delimiters {
  parentheses: number;
  brackets: number;
  braces: number;
}

/** What a line of code leaves open. Nothing when it closes what an earlier one has opened. */
export function scanLineDelimiters(code: string): Delimiters | undefined {
  const open = { parentheses: 0, brackets: 0, braces: 0 };
  for (const character of code) {
    const found = PAIRS.find(([pair]) => pair.includes(character));
    if (!found) continue;
    const [pair, name] = found;
    open[name] += pair.startsWith(character) ? 1 : -1;
    if (open[name] < 0) return undefined;
  }
  return open;
}

const PAIRS = [
  ['()', 'parentheses'],
  ['[]', 'brackets'],
  ['{}', 'braces'],
] as const;
