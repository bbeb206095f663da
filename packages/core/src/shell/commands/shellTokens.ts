/**
 * Reads a line as `bash` does before it expands anything: words with their quotes, control
 * operators, redirections, the bodies of here-documents, and the command lines inside of words.
 * Positions are those of the text.
 */

export interface ShellToken {
  /** A line break is a control operator, too. */
  kind: 'word' | 'control' | 'redirect' | 'heredoc';
  /** As written; of a redirection the operator only, without a descriptor. */
  text: string;
  start: number;
  end: number;
  /** `{PATH}<a` assigns the number of the descriptor to this variable. */
  variable?: string;
  /** In a here-document: variables and substitutions in it are replaced. */
  expands?: boolean;
  /** The parenthesis behind a pattern of `case`. */
  endsPattern?: boolean;
}

export interface ShellText {
  tokens: readonly ShellToken[];
  /**
   * The outermost command lines inside of words and here-documents, as the shell reads them. The
   * body of a here-document whose end never comes counts as one: not every reader takes it for text.
   */
  substitutions: ReadonlyArray<{ start: number; line: string }>;
  /** False when a quote, a substitution or an expansion stays open. */
  isComplete: boolean;
}

/** Also for a text with an open quote: the shell runs the lines in front of it all the same. */
export function readShellText(text: string): ShellText {
  const known = lastLongRead?.deref();
  if (known?.text === text) return known.read;
  const scan = createScan(text);
  const { tokens } = readTokens(scan, 0, false);
  const read = { tokens, substitutions: scan.substitutions, isComplete: scan.isComplete };
  if (text.length >= LONG_TEXT) lastLongRead = new WeakRef({ text, read });
  return read;
}

/** Before a question is asked, many rules look at the same line, which may hold a whole program. */
let lastLongRead: WeakRef<{ text: string; read: ShellText }> | undefined;
const LONG_TEXT = 10_000;

/** Nothing when the text is not complete. */
export function scanShellTokens(text: string): readonly ShellToken[] | undefined {
  const { tokens, isComplete } = readShellText(text);
  return isComplete ? tokens : undefined;
}

export interface WordPiece {
  /** `escapes` is text in `$'…'` with backslashes in it, `expansion` a variable or a sum. */
  kind: 'literal' | 'expansion' | 'substitution' | 'escapes';
  /** Of a literal what it means, else as written. */
  text: string;
  quoted: boolean;
}

/**
 * Takes a word apart. Pieces of literal text are never joined, so that quoting stays visible, and a
 * sign that may mean something is a piece of its own.
 */
export function readWordPieces(word: string): WordPiece[] {
  const pieces: WordPiece[] = [];
  const scan = createScan(word);
  let position = 0;
  let inDoubleQuotes = false;
  const add = (kind: WordPiece['kind'], text: string, quoted = inDoubleQuotes) =>
    pieces.push({ kind, text, quoted });

  while (position < word.length) {
    const character = word[position]!;
    const next = word[position + 1] ?? '';
    const start = position;
    if (character === '"' || (character === '$' && next === '"' && !inDoubleQuotes)) {
      // Even an empty pair makes a word.
      if (!inDoubleQuotes) add('literal', '', true);
      inDoubleQuotes = !inDoubleQuotes;
      position += character === '"' ? 1 : 2;
      continue;
    }
    const plain = matchAt(inDoubleQuotes ? QUOTED_TEXT : PLAIN_TEXT, word, start)?.[0];
    if (plain) {
      add('literal', plain);
      position += plain.length;
      continue;
    }
    position = endOfPiece(scan, start, inDoubleQuotes);
    const raw = word.slice(start, position);
    if (character === '\\') {
      if (next === '\n') continue;
      const isEscape = !inDoubleQuotes || /[$`"\\]/.test(next);
      add('literal', isEscape ? next : raw, true);
    } else if (character === "'" && !inDoubleQuotes) {
      add('literal', raw.slice(1, -1), true);
    } else if (character === '$' && next === "'" && !inDoubleQuotes) {
      const inner = raw.slice(2, -1);
      add(inner.includes('\\') ? 'escapes' : 'literal', inner, true);
    } else if (character === '`' || /^(?:[$<>]\(|\$\{[\s|])/.test(raw)) {
      add(PLAIN_SUM.test(raw) ? 'expansion' : 'substitution', raw);
    } else if (raw.length > 1) {
      add('expansion', raw);
    } else {
      add('literal', raw);
    }
  }
  return pieces;
}

/** The word without its quotes; what the shell would compute stays as written. */
export function stripQuoting(word: string): string {
  return readWordPieces(word)
    .map(piece => piece.text)
    .join('');
}

const PLAIN_TEXT = /\w+/y;
const QUOTED_TEXT = /[^$`"\\]+/y;
const BLANKS = /(?:[ \t]|\\\n)+/y;
const COMMENT = /#[^\n]*/y;
const CONTROL = /&&|\|\||\|&|;;&|;;|;&|[;&|()\n]/y;
const REDIRECT = /(?:\d+|\{(\w+)\})?(<<<|<<-?|<>|<&|>>|>\||>&|&>>|&>|<(?!\()|>(?!\())/y;
/** In any other sum the shell evaluates variables once more, and may run what they hold. */
const PLAIN_SUM = /^\$\(\([\d\s+*/%-]+\)\)$/;
const VARIABLE = /\$(?:[A-Za-z_]\w*|[\d?$!#@*-])/y;
const ASSIGNMENT_START = /^[A-Za-z_]\w*\+?=$/;
/** Words behind which a command begins, so that `case` may follow. */
const OPENING_WORDS = /^(?:[!{]|if|then|elif|else|while|until|do|time)$/;

interface Scan extends Omit<ShellText, 'tokens' | 'substitutions'> {
  substitutions: Array<{ start: number; line: string }>;
  text: string;
  /** Substitutions around the present position. */
  depth: number;
  /** All quotes and expansions around it. */
  nesting: number;
}

function createScan(text: string): Scan {
  return { text, substitutions: [], isComplete: true, depth: 0, nesting: 0 };
}

/** Reads to the parenthesis that closes a substitution, or to the end of the text. */
function readTokens(scan: Scan, start: number, isInner: boolean) {
  const { text } = scan;
  const tokens: ShellToken[] = [];
  /** What a closing parenthesis may belong to, the innermost last. */
  const open: Array<'(' | 'case'> = [];
  let awaited: AwaitedBody[] = [];
  let position = start;
  while (position < text.length) {
    const skipped = matchAt(BLANKS, text, position) ?? matchAt(COMMENT, text, position);
    if (skipped) {
      position += skipped[0].length;
      continue;
    }
    const tokenStart = position;
    const redirect = matchAt(REDIRECT, text, position);
    if (redirect) {
      position += redirect[0].length;
      const [, variable, operator = ''] = redirect;
      tokens.push({
        kind: 'redirect',
        text: operator,
        start: tokenStart,
        end: position,
        ...(variable && { variable }),
      });
      continue;
    }
    const sumEnd = text.startsWith('((', position) ? endOfSum(scan, position) : undefined;
    const control = sumEnd === undefined ? matchAt(CONTROL, text, position)?.[0] : undefined;
    if (control !== undefined) {
      if (control === ')' && isInner && open.length === 0) return { tokens, end: position + 1 };
      if (control === '(') open.push('(');
      // Behind a pattern of `case` it closes nothing.
      const endsPattern = control === ')' && open.at(-1) === 'case';
      if (control === ')' && open.at(-1) === '(') open.pop();
      position += control.length;
      tokens.push({
        kind: 'control',
        text: control,
        start: tokenStart,
        end: position,
        ...(endsPattern && { endsPattern }),
      });
      if (control === '\n') {
        const bodies = readBodies(scan, position, awaited, isInner);
        tokens.push(...bodies);
        position = bodies.at(-1)?.end ?? position;
        awaited = [];
      }
      continue;
    }
    position = sumEnd ?? endOfWord(scan, position);
    const word = text.slice(tokenStart, position);
    const before = tokens.at(-1);
    if (before?.kind === 'redirect' && /^<<-?$/.test(before.text)) {
      awaited.push({ delimiter: word, stripsTabs: before.text === '<<-' });
    }
    const beginsCommand = !before || before.kind === 'control' || OPENING_WORDS.test(before.text);
    if (word === 'case' && beginsCommand) open.push('case');
    if (word === 'esac' && beginsCommand && open.at(-1) === 'case') open.pop();
    tokens.push({ kind: 'word', text: word, start: tokenStart, end: position });
  }
  if (isInner) scan.isComplete = false;
  return { tokens, end: position };
}

interface AwaitedBody {
  delimiter: string;
  stripsTabs: boolean;
}

function readBodies(
  scan: Scan,
  start: number,
  awaited: readonly AwaitedBody[],
  isInner: boolean,
): ShellToken[] {
  const bodies: ShellToken[] = [];
  let position = start;
  for (const body of awaited) {
    const found = findDelimiter(scan.text, position, body, isInner);
    // In a substitution it would swallow the closing parenthesis, too.
    if (found === undefined && isInner) {
      scan.isComplete = false;
      continue;
    }
    const end = found ?? scan.text.length;
    const text = scan.text.slice(position, end);
    const expands = !/['"\\]/.test(body.delimiter);
    if (found === undefined) addSubstitution(scan, position, text);
    if (expands) readExpansions(scan, position, end);
    bodies.push({ kind: 'heredoc', text, start: position, end, expands });
    position = end;
  }
  return bodies;
}

/** The end of the line with the delimiter. */
function findDelimiter(
  text: string,
  start: number,
  { delimiter, stripsTabs }: AwaitedBody,
  isInner: boolean,
): number | undefined {
  const word = stripQuoting(delimiter);
  for (let position = start; position < text.length; ) {
    const lineBreak = text.indexOf('\n', position);
    const end = lineBreak < 0 ? text.length : lineBreak;
    const written = text.slice(position, end);
    const line = stripsTabs ? written.replace(/^\t+/, '') : written;
    if (line === word) return end;
    // A substitution may end on the same line.
    if (isInner && line.startsWith(`${word})`)) return end - line.length + word.length;
    position = end + 1;
  }
  return undefined;
}

/** Quotes protect nothing in a here-document. */
function readExpansions(scan: Scan, start: number, end: number): void {
  const body = { ...scan, text: scan.text.slice(0, end) };
  for (let position = start; position < end; ) position = endOfPiece(body, position, true);
}

function matchAt(pattern: RegExp, text: string, position: number): RegExpExecArray | undefined {
  pattern.lastIndex = position;
  return pattern.exec(text) ?? undefined;
}

function endOfWord(scan: Scan, start: number): number {
  const { text } = scan;
  let position = start;
  while (position < text.length) {
    const character = text[position]!;
    const isList = character === '(' && ASSIGNMENT_START.test(text.slice(start, position));
    const isProcess = /[<>]/.test(character) && text[position + 1] === '(';
    if (isList) position = endOfList(scan, position + 1);
    else if (!isProcess && ' \t\n;&|()<>'.includes(character)) break;
    else position = endOfPiece(scan, position, false);
  }
  return position;
}

function endOfList(scan: Scan, start: number): number {
  return goDeeper(scan, () => readTokens(scan, start, true).end);
}

/** Behind the character, quoted text or expansion that starts here. */
function endOfPiece(scan: Scan, start: number, inDoubleQuotes: boolean): number {
  return goDeeper(scan, () => findPieceEnd(scan, start, inDoubleQuotes));
}

function goDeeper(scan: Scan, findEnd: () => number): number {
  if (scan.nesting >= MAX_NESTING) {
    scan.isComplete = false;
    return scan.text.length;
  }
  scan.nesting++;
  const end = findEnd();
  scan.nesting--;
  return end;
}

/** People do not nest so deeply, and the stack has an end. */
const MAX_NESTING = 100;

function findPieceEnd(scan: Scan, start: number, inDoubleQuotes: boolean): number {
  const { text } = scan;
  const character = text[start];
  const next = text[start + 1];
  if (character === '\\') return Math.min(start + 2, text.length);
  if (character === '`') return endOfBackquotes(scan, start, inDoubleQuotes);
  if (character === '$') {
    if (next === '(') return endOfSum(scan, start + 1) ?? endOfSubstitution(scan, start + 2);
    // An old way to write a sum.
    if (next === '[') return endOfDelimited(scan, start + 2, ']');
    if (next === '{') return endOfExpansion(scan, start, inDoubleQuotes);
  }
  if (!inDoubleQuotes) {
    if (character === "'") return endOfDelimited(scan, start + 1, "'", false);
    if (character === '$' && next === "'") return endOfDelimited(scan, start + 2, "'");
    if (character === '"') return endOfNested(scan, start + 1, '"', true);
    if ((character === '<' || character === '>') && next === '(') {
      return endOfSubstitution(scan, start + 2);
    }
  }
  return start + (matchAt(VARIABLE, text, start)?.[0].length ?? 1);
}

function endOfSubstitution(scan: Scan, start: number): number {
  scan.depth++;
  const { end } = readTokens(scan, start, true);
  scan.depth--;
  const isClosed = end > start && scan.text[end - 1] === ')';
  addSubstitution(scan, start, scan.text.slice(start, isClosed ? end - 1 : end));
  return end;
}

/** Their end is found before anything in them is read, and one level of escapes goes. */
function endOfBackquotes(scan: Scan, start: number, inDoubleQuotes: boolean): number {
  const end = endOfDelimited(scan, start + 1, '`');
  const isClosed = end > start + 1 && scan.text[end - 1] === '`';
  const written = scan.text.slice(start + 1, isClosed ? end - 1 : end);
  const escapes = inDoubleQuotes ? /\\([$`"\\])/g : /\\([$`\\])/g;
  addSubstitution(scan, start + 1, written.replace(escapes, '$1'));
  return end;
}

function addSubstitution(scan: Scan, start: number, line: string): void {
  if (scan.depth === 0 && line) scan.substitutions.push({ start, line });
}

function endOfExpansion(scan: Scan, start: number, inDoubleQuotes: boolean): number {
  const end = endOfNested(scan, start + 2, '}', inDoubleQuotes);
  // Newer shells run what stands behind a blank or a bar.
  if (/[\s|]/.test(scan.text[start + 2] ?? '')) {
    addSubstitution(scan, start + 3, scan.text.slice(start + 3, end).replace(/\}$/, ''));
  }
  return end;
}

function endOfDelimited(scan: Scan, start: number, delimiter: string, hasEscapes = true): number {
  const { text } = scan;
  for (let position = start; position < text.length; position++) {
    if (hasEscapes && text[position] === '\\') position++;
    else if (text[position] === delimiter) return position + 1;
  }
  scan.isComplete = false;
  return text.length;
}

function endOfNested(scan: Scan, start: number, delimiter: string, inDoubleQuotes: boolean) {
  const { text } = scan;
  let position = start;
  while (position < text.length) {
    if (text[position] === delimiter) return position + 1;
    // Inside `"${…}"` a double quote opens a text of its own.
    const opensQuote = text[position] === '"' && delimiter === '}';
    position = endOfPiece(scan, position, inDoubleQuotes && !opensQuote);
  }
  scan.isComplete = false;
  return text.length;
}

/** `((a<<b))`, from its first parenthesis. Nothing when these are two subshells. */
function endOfSum(scan: Scan, start: number): number | undefined {
  const end = findSumEnd(scan.text, start);
  if (end === undefined) return undefined;
  for (let position = start + 2; position < end - 2; ) position = endOfPiece(scan, position, false);
  return end;
}

/** Looks no deeper than it must, or the time would double with each sum inside of a sum. */
function findSumEnd(text: string, start: number): number | undefined {
  if (!text.startsWith('((', start)) return undefined;
  let depth = 0;
  for (PARENTHESIS.lastIndex = start; ; ) {
    const match = PARENTHESIS.exec(text);
    if (!match) return undefined;
    if (match[0] === '(' && ++depth > MAX_NESTING) return undefined;
    if (match[0] === ')') depth--;
    if (depth === 1 && match[0] === ')') {
      return text[PARENTHESIS.lastIndex] === ')' ? PARENTHESIS.lastIndex + 1 : undefined;
    }
  }
}

/** Quoted ones are passed over. */
const PARENTHESIS = /[()]|\\.|'[^']*'|"(?:[^"\\]|\\.)*"/gs;
