/**
 * The words that the shell makes of `{a,b}c` and `{1..3}`, before it expands anything else. Nothing
 * when there are too many to look at, or when something runs inside of the word.
 */
export function expandBraces(word: string, most = MAX_WORDS): string[] | undefined {
  if (!word.includes('{')) return [word];
  if (/`|\$\(/.test(word)) return undefined;
  const budget = { left: most };
  const words = expand(word, 0, budget);
  return budget.left < 0 ? undefined : words;
}

const MAX_WORDS = 500;
/** Each brace is looked at again for all that lie around it. */
const MAX_NESTING = 50;

function expand(word: string, start: number, budget: { left: number }): string[] {
  const group = budget.left < 0 ? undefined : findGroup(word, start, budget);
  if (!group) {
    budget.left--;
    return [word];
  }
  const { from, to, alternatives } = group;
  return alternatives.flatMap(alternative =>
    expand(word.slice(0, from) + alternative + word.slice(to), from, budget),
  );
}

/** The first braces that mean several words. Others stay as they are. */
function findGroup(word: string, start: number, budget: { left: number }) {
  for (let from = nextBrace(word, start); from < word.length; from = nextBrace(word, from + 1)) {
    if (word[from] !== '{') continue;
    const pieces: string[] = [];
    let depth = 1;
    let pieceStart = from + 1;
    let position = nextBrace(word, pieceStart);
    for (; position < word.length; position = nextBrace(word, position + 1)) {
      const character = word[position];
      if (character === '{') depth++;
      if (character === '}') depth--;
      if (depth > MAX_NESTING) {
        budget.left = -1;
        return undefined;
      }
      if (depth > 1 || (depth === 1 && character !== ',')) continue;
      pieces.push(word.slice(pieceStart, position));
      pieceStart = position + 1;
      if (depth === 0) break;
    }
    if (depth > 0) continue;
    const alternatives = pieces.length > 1 ? pieces : readRange(pieces[0] ?? '', budget.left);
    if (alternatives) return { from, to: position + 1, alternatives };
  }
  return undefined;
}

/** The next brace or comma that no quotes protect. `${` begins something else. */
function nextBrace(word: string, start: number): number {
  for (let position = start; position < word.length; position++) {
    PROTECTED.lastIndex = position;
    const skipped = PROTECTED.exec(word)?.[0].length;
    if (skipped) position += skipped - 1;
    else if (/[{},]/.test(word[position]!)) return position;
  }
  return word.length;
}

const PROTECTED = /\\.|\$'(?:[^'\\]|\\.)*'|'[^']*'|"(?:[^"\\]|\\.)*"|\$\{[^}]*(?:\}|$)/sy;

function readRange(text: string, most: number): string[] | undefined {
  const numbers = /^(-?\d+)\.\.(-?\d+)(?:\.\.(-?\d+))?$/.exec(text);
  const letters = /^([A-Za-z])\.\.([A-Za-z])(?:\.\.(-?\d+))?$/.exec(text);
  const range = numbers ?? letters;
  if (!range) return undefined;
  const [from, to] = [range[1]!, range[2]!].map(it => (numbers ? Number(it) : it.charCodeAt(0)));
  const step = Math.abs(Number(range[3] ?? 1)) || 1;
  const count = Math.floor(Math.abs(to! - from!) / step) + 1;
  // One more than allowed is enough to say so.
  return Array.from({ length: Math.min(count, most + 1) }, (_, index) => {
    const value = from! + index * step * Math.sign(to! - from! || 1);
    return numbers ? padLike(value, range) : String.fromCharCode(value);
  });
}

/** `{08..10}` keeps the zeros. */
function padLike(value: number, [, from = '', to = '']: readonly string[]): string {
  const isPadded = [from, to].some(it => /^-?0\d/.test(it));
  const width = isPadded ? Math.max(from.length, to.length) : 0;
  return (
    (value < 0 ? '-' : '') + String(Math.abs(value)).padStart(width - (value < 0 ? 1 : 0), '0')
  );
}
