/** Reads the data in front of a workflow script without running any of it. */

/** What the script says of itself. */
export interface WorkflowMeta {
  name: string;
  description: string;
  whenToUse?: string;
  phases?: WorkflowPhaseMeta[];
}

export interface WorkflowPhaseMeta {
  title: string;
  detail?: string;
  /** For the agents of this phase that name none themselves. */
  model?: string;
}

export type MetaValue =
  null | string | number | boolean | MetaValue[] | { [key: string]: MetaValue };

export class WorkflowMetaSyntaxError extends Error {
  /**
   * Offset into the source handed to the parser, in UTF-16 units as string indexes count them.
   */
  readonly position: number;

  constructor(reason: string, source: string, position: number) {
    // Math.max matters near the start of the text: slice would count a negative index from the
    // end. Position 10 gives the slice from 0 to 34. Runs of whitespace shrink to one space so
    // that the message stays on one line.
    const snippet = source
      .slice(Math.max(0, position - SNIPPET_REACH), position + SNIPPET_REACH)
      .replaceAll(/\s+/g, ' ')
      .trim();
    super(`${reason} at position ${position} (near "${snippet}"). ${ADVICE}`);
    this.name = 'WorkflowMetaSyntaxError';
    this.position = position;
  }
}

const SNIPPET_REACH = 24;
const ADVICE =
  'meta must be a plain object literal — strings, numbers, booleans, null, arrays and objects only, with no variables, function calls, spreads, accessors or template substitutions.';

/**
 * Checks syntax only. A bare string or an array passes too, and nothing here makes sure that a
 * name or a description is present, so a result may not be taken for a WorkflowMeta without a look
 * at its shape.
 */
export function parseWorkflowMetaLiteral(metaSource: string): MetaValue {
  return new MetaLiteralParser(metaSource).parse();
}

/** Takes the part of the language's object literals that is nothing but data. */
export class MetaLiteralParser {
  private readonly src: string;
  /**
   * Shared by all the methods that read. Each starts at it and leaves it just behind what it has
   * taken, and `fail` reports it as the place of the error. That is why some methods set it back
   * before they fail.
   */
  private cursor = 0;

  constructor(src: string) {
    this.src = src;
  }

  /**
   * Good for one call: the cursor is not reset, so a second call would begin at the end of the
   * text and fail.
   */
  parse(): MetaValue {
    const value = this.readValue(0);
    this.skipTrivia();
    if (this.cursor < this.src.length) this.fail('unexpected text after meta literal');
    return value;
  }

  private readValue(depth: number): MetaValue {
    // The outermost value has depth 0 and each object or array around a value adds one. A value
    // inside 16 of them is still read, one inside 17 is refused. This bounds the recursion between
    // this method, `readObject` and `readArray`.
    if (depth > MAX_DEPTH) this.fail('meta literal is nested too deeply');
    this.skipTrivia();
    const next = this.src[this.cursor];
    if (next === undefined) this.fail('unexpected end of meta literal');
    if (next === '{') return this.readObject(depth);
    if (next === '[') return this.readArray(depth);
    if (isQuote(next)) return this.readString();
    if (/[-\d]/.test(next)) return this.readNumber();
    if (next === '/') this.fail('regular expressions are not allowed in meta');
    const word = this.match(/true|false|null/y);
    // The pattern also matches the beginning of a longer word. In `nullable` it takes `null`, sees
    // the `a` behind it, and steps back so that the error points at the start of the word.
    if (!word || this.isAt(IDENTIFIER_PART)) {
      this.cursor -= word?.length ?? 0;
      this.fail('unsupported value');
    }
    return WORDS[word] ?? null;
  }

  private readObject(depth: number): MetaValue {
    // Here `__proto__` is a key like any other.
    const members: { [key: string]: MetaValue } = Object.create(null);
    this.cursor++;
    for (;;) {
      this.skipTrivia();
      // Looked for again after each comma, which is what lets `{a: 1,}` pass. `{,}` gets as far as
      // `readKey` and fails there.
      if (this.take('}')) return members;
      if (this.isAtEnd()) this.fail('unterminated object');
      if (this.src.startsWith('...', this.cursor)) this.fail('spread is not allowed in meta');
      if (this.src[this.cursor] === '[') this.fail('computed keys are not allowed in meta');
      const key = this.readKey();
      this.skipTrivia();
      if (this.src[this.cursor] === '(') this.fail('methods are not allowed in meta');
      // Shorthand such as `{name}` ends here, since it would refer to a variable.
      if (!this.take(':')) this.fail('expected ":" after key');
      // With a key that occurs twice the last value wins, as in the language itself.
      members[key] = this.readValue(depth + 1);
      this.skipTrivia();
      if (this.take(',')) continue;
      if (this.take('}')) return members;
      this.fail('expected "," or "}"');
    }
  }

  private readKey(): string {
    if (isQuote(this.src[this.cursor])) return this.readString();
    const name = this.match(IDENTIFIER);
    if (!name) this.fail('expected a property name');
    const accessor = ACCESSORS[name];
    if (accessor) {
      // `get`, `set` and `async` are also fine as plain keys, so what follows decides: `get: 1`
      // passes, `get size() {}` fails. The cursor goes back after this look ahead, and the caller
      // goes on right behind the name.
      const end = this.cursor;
      this.skipTrivia();
      if (this.isAt(IDENTIFIER_START) || /["'[]/.test(this.src[this.cursor] ?? '')) {
        this.fail(`${accessor} are not allowed in meta`);
      }
      this.cursor = end;
    }
    return name;
  }

  private readArray(depth: number): MetaValue[] {
    const elements: MetaValue[] = [];
    this.cursor++;
    for (;;) {
      this.skipTrivia();
      if (this.take(']')) return elements;
      if (this.isAtEnd()) this.fail('unterminated array');
      if (this.src.startsWith('...', this.cursor)) this.fail('spread is not allowed in meta');
      // Refuses holes such as `[1,,2]`. A comma before the closing bracket is fine, because the
      // bracket is tested first.
      if (this.src[this.cursor] === ',') this.fail('missing array element');
      elements.push(this.readValue(depth + 1));
      this.skipTrivia();
      if (this.take(',')) continue;
      if (this.take(']')) return elements;
      this.fail('expected "," or "]"');
    }
  }

  private readString(): string {
    const quote = this.src[this.cursor++];
    let text = '';
    for (;;) {
      const next = this.src[this.cursor];
      if (next === undefined) this.fail('unterminated string');
      if (next === quote) {
        this.cursor++;
        return text;
      }
      if (next === '\\') {
        text += this.readEscape();
      } else if (next === '\n' || next === '\r') {
        if (quote !== '`') this.fail('unterminated string');
        // Takes `\r\n` as a whole, so that it becomes one `\n` and not two, as template literals
        // do it.
        this.match(LINE_BREAK);
        text += '\n';
      } else if (quote === '`' && this.src.startsWith('${', this.cursor)) {
        this.fail('template substitutions are not allowed in meta');
      } else {
        text += next;
        this.cursor++;
      }
    }
  }

  private readEscape(): string {
    const start = this.cursor++;
    // A line that goes on in the next one.
    if (this.match(LINE_BREAK)) return '';
    const code = this.match(/x[\da-f]{2}|u[\da-f]{4}|u\{[\da-f]+\}/iy);
    if (code) {
      const point = Number.parseInt(code.replaceAll(/[^\da-f]/gi, ''), 16);
      // `u{1F600}` is stripped to `1F600` and read as hexadecimal. String.fromCodePoint would
      // throw a RangeError above 0x10ffff, so such a number falls through to the syntax error
      // below, which points at the backslash.
      if (point <= 0x10ffff) return String.fromCodePoint(point);
    }
    const next = this.src[this.cursor];
    if (next === undefined) this.fail('unterminated string');
    // `\0` stands for the null character only when no digit follows. `\01` would be an old octal
    // escape and is refused like `\1`.
    const isNull = next === '0' && !/\d/.test(this.src[this.cursor + 1] ?? '');
    if (code || (/[xu\d]/.test(next) && !isNull)) {
      this.cursor = start;
      this.fail('unsupported escape sequence');
    }
    this.cursor++;
    return isNull ? '\0' : (ESCAPES[next] ?? next);
  }

  private readNumber(): number {
    const start = this.cursor;
    // Deliberately loose: `1e` matches as well and then fails as NaN. Of `0x1f`, `10n` and `1_000`
    // only the leading digits match, and the character behind them leads to the refusal. `1e999`
    // is refused because it overflows to Infinity.
    const text = this.match(/-?\d+(?:\.\d*)?(?:[eE][-+]?\d*)?/y) ?? '';
    const value = text === '' ? Number.NaN : Number(text);
    if (!Number.isFinite(value) || this.isAt(IDENTIFIER_PART)) {
      this.cursor = start;
      this.fail('unsupported numeric literal');
    }
    return value;
  }

  private skipTrivia(): void {
    for (;;) {
      this.match(/[\s\uFEFF]+/y);
      if (this.match(/\/\//y)) {
        this.match(/[^\n\r\u2028\u2029]*(?:\r\n|[\n\r\u2028\u2029])?/y);
      } else if (this.src.startsWith('/*', this.cursor)) {
        const end = this.src.indexOf('*/', this.cursor + 2);
        if (end < 0) this.fail('unterminated comment');
        this.cursor = end + 2;
      } else {
        return;
      }
    }
  }

  /** Takes what the sticky pattern finds here. */
  private match(pattern: RegExp): string | undefined {
    // The patterns are shared constants that keep their own lastIndex between calls, so it has to
    // be set before every use. An empty match is reported as undefined, the same as none.
    pattern.lastIndex = this.cursor;
    const [found] = pattern.exec(this.src) ?? [];
    this.cursor += found?.length ?? 0;
    return found || undefined;
  }

  private isAt(pattern: RegExp): boolean {
    pattern.lastIndex = this.cursor;
    return pattern.test(this.src);
  }

  private take(character: string): boolean {
    const isThere = this.src[this.cursor] === character;
    if (isThere) this.cursor++;
    return isThere;
  }

  private isAtEnd(): boolean {
    return this.cursor >= this.src.length;
  }

  /**
   * The return type `never` lets the compiler rule out the failed case after a call, for instance
   * that `next` is undefined.
   */
  private fail(reason: string): never {
    throw new WorkflowMetaSyntaxError(reason, this.src, this.cursor);
  }
}

const MAX_DEPTH = 16;

const IDENTIFIER = /[$_\p{ID_Start}][$\p{ID_Continue}]*/uy;
const IDENTIFIER_START = /[$_\p{ID_Start}]/uy;
const IDENTIFIER_PART = /[$\p{ID_Continue}]/uy;
/**
 * `\r\n` has to come first, or only the `\r` of it would be taken.
 */
const LINE_BREAK = /\r\n|[\n\r]/y;

const WORDS: Readonly<Record<string, boolean | null>> = { true: true, false: false, null: null };

const ACCESSORS: Readonly<Record<string, string | undefined>> = {
  get: 'getters',
  set: 'setters',
  async: 'async members',
};

const ESCAPES: Readonly<Record<string, string>> = {
  n: '\n',
  t: '\t',
  r: '\r',
  b: '\b',
  f: '\f',
  v: '\v',
};

function isQuote(character: string | undefined): boolean {
  return character === '"' || character === "'" || character === '`';
}
