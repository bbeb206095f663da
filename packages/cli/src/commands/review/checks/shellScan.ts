/** Reads lines of shell code without running them. */

export interface HereDocument {
  /** Ends it. */
  word: string;
  /** Leading tabs don't count. */
  dash: boolean;
}

export interface StrippedLine {
  /** What is neither quoted nor a comment. */
  live: string;
  /** The quote that goes on in the next line. */
  open: string | undefined;
  heredocs: HereDocument[];
}

// Matches `<<EOF`, `<<-'EOF'` and `<< "EOF"`, and not `<<<`.
const HEREDOC = /<<-?[ \t]*(?:([\w.-]+)|'([^']*)'|"([^"]*)")/y;

export function stripQuoted(line: string, openQuote?: string): StrippedLine {
  const heredocs: HereDocument[] = [];
  let [live, open] = ['', openQuote];
  for (let at = 0; at < line.length; at++) {
    const character = line.charAt(at);
    if (open !== undefined) {
      if (open === '"' && character === '\\') at++;
      else if (character === open) open = undefined;
      continue;
    }
    HEREDOC.lastIndex = at;
    const opener = line.startsWith('<<', at) && line[at - 1] !== '<' ? HEREDOC.exec(line) : null;
    if (opener) {
      const [text, bare, single, double] = opener;
      heredocs.push({ word: bare ?? single ?? double ?? '', dash: text[2] === '-' });
      live += ' ';
      at += text.length - 1;
    } else if (character === '\\') {
      live += ' ';
      at++;
    } else if (character === '"' || character === "'") open = character;
    else if (character === '#' && /^$|\s/.test(line.charAt(at - 1))) break;
    else live += character;
  }
  return { live, open, heredocs };
}

/** The different `${{ … }}` of workflow files. */
export function expressionsOf(...texts: string[]): string[] {
  const found = new Set<string>();
  for (const text of texts) {
    for (let start = text.indexOf('${{'); start >= 0; ) {
      const end = text.indexOf('}}', start + 3);
      if (end < 0) break;
      const inner = text.lastIndexOf('${{', end - 1);
      if (inner > start) {
        start = inner;
        continue;
      }
      found.add(text.slice(start, end + 2).trim());
      start = text.indexOf('${{', end + 2);
    }
  }
  return [...found];
}
