/**
 * Matches a glob name by name and never goes back further than the last star. It knows all that people
 * write but groups that exclude, such as `!(a|b)`: these match nothing.
 */

export interface PlainGlobOptions {
  /** `*` covers names that begin with a dot. */
  dot?: boolean;
  nocase?: boolean;
  /** A part of the path is enough. */
  contains?: boolean;
}

export function createPlainMatcher(
  glob: string,
  { dot = false, nocase = false, contains = false }: PlainGlobOptions,
): (path: string) => boolean {
  const wanted = contains ? `**/*${glob}*/**` : glob;
  const patterns = expandGroups(nocase ? wanted.toLowerCase() : wanted).map(readPattern);
  return path => {
    const names = (nocase ? path.toLowerCase() : path).replace(/(?<=.)\/$/, '').split('/');
    return patterns.some(pattern => matchesNames(pattern, names, dot));
  };
}

/** One name of the path. */
type NamePattern = readonly Token[] | typeof ANY_FOLDERS;
const ANY_FOLDERS = Symbol('**');
/** A single character, a test for one, any number of them, or `+(a|b)`. */
type Token = string | ((character: string) => boolean) | typeof STAR | Repetition;
const STAR = Symbol('*');

interface Repetition {
  choices: ReadonlyArray<readonly Token[]>;
  mayBeMissing: boolean;
}

function matchesNames(
  pattern: readonly NamePattern[],
  names: readonly string[],
  dot: boolean,
): boolean {
  return matchesInOrder(
    pattern,
    names,
    part => part === ANY_FOLDERS,
    (part, name) => part !== ANY_FOLDERS && matchesName(part, name, dot),
    name => name !== '.' && name !== '..' && (dot || !name.startsWith('.')),
  );
}

function matchesName(tokens: readonly Token[], name: string, dot: boolean): boolean {
  const [first] = tokens;
  const isHidden = name.startsWith('.') && typeof first !== 'string';
  if (isHidden && (!dot || name === '.' || name === '..')) return false;
  if (name === '' && tokens.length > 0) return false;
  const characters = [...name];
  if (tokens.some(token => typeof token === 'object')) {
    return findEnds(tokens, characters, new Set([0])).has(characters.length);
  }
  return matchesInOrder(tokens, characters, token => token === STAR, fitsCharacter);
}

function fitsCharacter(token: Token, character: string): boolean {
  return typeof token === 'function' ? token(character) : token === character;
}

/** Where the tokens may end when they begin at one of these places. */
function findEnds(
  tokens: readonly Token[],
  characters: readonly string[],
  starts: ReadonlySet<number>,
): ReadonlySet<number> {
  let places = starts;
  for (const token of tokens) {
    if (typeof token === 'object') places = findRepeatedEnds(token, characters, places);
    else if (token === STAR) {
      const first = Math.min(...places);
      places = new Set([...characters.keys(), characters.length].filter(place => place >= first));
    } else {
      const fitting = [...places].filter(
        place => place < characters.length && fitsCharacter(token, characters[place]!),
      );
      places = new Set(fitting.map(place => place + 1));
    }
  }
  return places;
}

/** No place is gone on from twice. */
function findRepeatedEnds(
  { choices, mayBeMissing }: Repetition,
  characters: readonly string[],
  starts: ReadonlySet<number>,
): ReadonlySet<number> {
  const ends = new Set(mayBeMissing ? starts : []);
  let open = starts;
  while (open.size > 0) {
    const from = open;
    const reached = choices.flatMap(choice => [...findEnds(choice, characters, from)]);
    open = new Set(reached.filter(place => !ends.has(place)));
    for (const place of open) ends.add(place);
  }
  return ends;
}

/** After a failure, only the last star takes one more: what those before it take can't help. */
function matchesInOrder<Part, Item>(
  parts: readonly Part[],
  items: readonly Item[],
  isStar: (part: Part) => boolean,
  fits: (part: Part, item: Item) => boolean,
  isTakenByStar: (item: Item) => boolean = () => true,
): boolean {
  let part = 0;
  let item = 0;
  let star = -1;
  let taken = 0;
  while (item < items.length) {
    if (part < parts.length && isStar(parts[part]!)) {
      star = part++;
      taken = item;
    } else if (part < parts.length && fits(parts[part]!, items[item]!)) {
      part++;
      item++;
    } else {
      if (star < 0 || !isTakenByStar(items[taken]!)) return false;
      item = ++taken;
      part = star + 1;
    }
  }
  return parts.slice(part).every(isStar);
}

function readPattern(glob: string): NamePattern[] {
  return splitOutside(glob, '/').map(name => (name === '**' ? ANY_FOLDERS : readName(name)));
}

function readName(name: string): Token[] {
  const group = findGroup(name, /^[+*]/);
  if (group) {
    const choices = group.choices.flatMap(expandGroups).map(readName);
    const repetition = { choices, mayBeMissing: group.sign === '*(' };
    return [...readName(group.before), repetition, ...readName(group.after)];
  }
  return readSigns(name);
}

/** `\*`, `[a-z]`, or one character each. */
function readSigns(name: string): Token[] {
  const tokens: Token[] = [];
  // Behind the last one no bracket has an end. To look for it from each of them would take long.
  const lastEnd = name.lastIndexOf(']');
  let next = 0;
  for (const { 0: sign, index } of name.matchAll(/\\?./gsu)) {
    if (index < next) continue;
    if (sign === '[' && index < lastEnd) {
      const [text = sign, negation, members = ''] = CLASS.exec(name.slice(index)) ?? [];
      next = index + text.length;
      tokens.push(readClass(members, negation !== ''));
    } else if (sign === '*') tokens.push(STAR);
    else tokens.push(sign === '?' ? () => true : sign.replace(/^\\(?=.)/su, ''));
  }
  return tokens;
}

const CLASS = /^\[([!^]?)(\]?[^\]]*)\]/;

function readClass(members: string, isNegated: boolean): (character: string) => boolean {
  const ranges = Array.from(members.matchAll(/\\?(.)(?:-\\?(.))?/gsu), ([, from = '', to]) => {
    return [from, to ?? from] as const;
  });
  return character =>
    ranges.some(([from, to]) => from <= character && character <= to) !== isNegated;
}

/** `{a,b}`, `@(a|b)` and `?(a)` become a pattern for each choice. Too many of them are no pattern. */
function expandGroups(glob: string): string[] {
  // Each one around another doubles the work, and nobody writes so many.
  if ((glob.match(/[*+]\(/g)?.length ?? 0) > MAX_REPETITIONS) return [];
  const open: string[] = [glob];
  const done: string[] = [];
  while (open.length > 0) {
    const pattern = open.pop()!;
    const group = findGroup(pattern, /^(?:\{|[@?!]\()/);
    if (!group) done.push(pattern);
    else if (group.sign === '!(') continue;
    else for (const choice of group.choices) open.push(group.before + choice + group.after);
    if (open.length + done.length > MAX_PATTERNS) return [];
  }
  return [...new Set(done)];
}

const MAX_PATTERNS = 1_000;
const MAX_REPETITIONS = 6;

interface Group {
  sign: string;
  before: string;
  choices: string[];
  after: string;
}

/** The first one with such a sign that lies in no other group. */
function findGroup(pattern: string, wanted: RegExp): Group | undefined {
  let position = 0;
  const ends = { '{': pairBrackets(pattern, '{}'), '(': pairBrackets(pattern, '()') };
  for (const match of pattern.matchAll(/\\.|[@?+*!]\(|\{/gs)) {
    const [sign] = match;
    if (match.index < position || sign.startsWith('\\')) continue;
    const isBrace = sign === '{';
    const start = match.index + sign.length;
    const end = ends[isBrace ? '{' : '('].get(start);
    if (end === undefined) continue;
    const choices = splitOutside(pattern.slice(start, end), isBrace ? ',' : '|');
    // `{a}` is a name.
    if (isBrace && choices.length < 2) continue;
    position = end + 1;
    if (!wanted.test(sign)) continue;
    return {
      sign,
      before: pattern.slice(0, match.index),
      choices: sign === '?(' ? ['', ...choices] : choices,
      after: pattern.slice(position),
    };
  }
  return undefined;
}

/** Where each pair of brackets is closed, by the place behind its first one. */
function pairBrackets(text: string, [open, close]: string): ReadonlyMap<number, number> {
  const ends = new Map<number, number>();
  const starts: number[] = [];
  for (let index = 0; index < text.length; index++) {
    const character = text[index];
    if (character === '\\') index++;
    else if (character === open) starts.push(index + 1);
    else if (character === close) {
      const start = starts.pop();
      if (start !== undefined) ends.set(start, index);
    }
  }
  return ends;
}

/** Not where the sign is escaped or stands in brackets. */
function splitOutside(text: string, sign: string): string[] {
  const parts = [''];
  let depth = 0;
  for (const [token] of text.matchAll(/\\?./gs)) {
    if ('{(['.includes(token)) depth++;
    if ('})]'.includes(token)) depth = Math.max(0, depth - 1);
    if (token === sign && depth === 0) parts.push('');
    else parts.push(parts.pop() + token);
  }
  return parts;
}
