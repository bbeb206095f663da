import ignore, { type Ignore } from 'ignore';

/**
 * The rules of one ignore file, behind those that hold anyway. Generated files have many thousand of them,
 * and most rules name what they are about. So a path is looked up among the names, and only compared with
 * the patterns that may fit it.
 */
export class IgnoreRuleList {
  private readonly base: IgnoreRuleList | undefined;
  /** The file's folder with a slash at its end, or nothing for the root. */
  private readonly folder: string;
  /**
   * Rules and exceptions take turns: even blocks hold rules, odd ones exceptions. The last block with a
   * match decides, and the order within a block means nothing.
   */
  private block = 0;
  /** `name`, `name*`, `*name` and `/from/the/root`, for folders with a slash at the end, with their block. */
  private readonly names = new Map<string, number>();
  private readonly startLengths = new Set<number>();
  private readonly endLengths = new Set<number>();
  /** All other patterns, by what a path must have to fit; those that say nothing of it stand under "". */
  private readonly patterns = new Map<string, PatternBlock[]>();
  private readonly folders = new Map<string, boolean>();

  constructor(text: string, folder = '', base?: IgnoreRuleList) {
    this.folder = folder;
    this.base = base;
    for (const line of text.split(/\r?\n/)) this.add(line);
  }

  /** Takes a path relative to the root. Nothing below an ignored folder comes back. */
  ignores(path: string): boolean {
    const end = path.lastIndexOf('/', path.length - 2);
    if (end >= 0 && this.ignoresFolder(path.slice(0, end + 1))) return true;
    return this.judge(path) ?? false;
  }

  private ignoresFolder(path: string): boolean {
    const known = this.folders.get(path);
    if (known !== undefined) return known;
    const isIgnored = this.ignores(path);
    this.folders.set(path, isIgnored);
    return isIgnored;
  }

  /** Nothing when no rule is about this very path. */
  private judge(path: string): boolean | undefined {
    const isBelow = path.length > this.folder.length && path.startsWith(this.folder);
    const block = isBelow ? this.findBlock(path.slice(this.folder.length)) : -1;
    return block < 0 ? this.base?.judge(path) : block % 2 === 0;
  }

  private findBlock(path: string): number {
    const folded = foldCase(path);
    const isFolder = folded.endsWith('/');
    const plain = isFolder ? folded.slice(0, -1) : folded;
    const name = plain.slice(plain.lastIndexOf('/') + 1);
    let last = -1;
    const look = (key: string) => {
      last = Math.max(last, this.names.get(key) ?? -1);
      if (isFolder) last = Math.max(last, this.names.get(`${key}/`) ?? -1);
    };
    look(name);
    look(`/${plain}`);
    for (const length of this.startLengths) {
      if (length <= name.length) look(`${name.slice(0, length)}*`);
    }
    for (const length of this.endLengths) {
      if (length <= name.length) look(`*${name.slice(-length)}`);
    }
    if (this.patterns.size === 0) return last;
    const compare = (part: string) => {
      const fitting = this.patterns.get(part)?.findLast(it => it.block <= last || it.matches(path));
      if (fitting) last = Math.max(last, fitting.block);
    };
    compare('');
    for (const part of plain.split('/')) {
      compare(part);
      compare(`${part.charAt(0)}*`);
      compare(`*${part.charAt(part.length - 1)}`);
    }
    return last;
  }

  private add(line: string): void {
    if (line.startsWith('#')) return;
    const isException = line.startsWith('!');
    const written = isException ? line.slice(1) : line;
    if (written.trim() === '') return;
    if (isException !== (this.block % 2 === 1)) this.block++;
    const pattern = foldCase(written.replace(/(?<! ) +$/, ''));
    const [, start, end] = NAME_PART.exec(pattern) ?? [];
    if (start) this.startLengths.add(start.length);
    if (end) this.endLengths.add(end.length);
    if (start || end || NAME.test(pattern)) this.names.set(pattern, this.block);
    else if (PATH.test(pattern)) this.names.set(pattern.replace(/^\/?/, '/'), this.block);
    else this.addPattern(written, findNeededPart(pattern));
  }

  private addPattern(pattern: string, part: string): void {
    const blocks = this.patterns.get(part) ?? [];
    this.patterns.set(part, blocks);
    if (blocks.at(-1)?.block !== this.block) blocks.push(new PatternBlock(this.block));
    blocks.at(-1)?.add(pattern);
  }
}

class PatternBlock {
  readonly block: number;
  private readonly patterns: string[] = [];
  private matcher: Ignore | undefined;

  constructor(block: number) {
    this.block = block;
  }

  add(pattern: string): void {
    this.patterns.push(pattern);
  }

  /** As exceptions they are compared with the path alone, and not with the folders above it. */
  matches(path: string): boolean {
    this.matcher ??= ignore({ ignorecase: FILE_NAMES_IGNORE_CASE }).add(
      this.patterns.map(pattern => `!${pattern}`).join('\n'),
    );
    return this.matcher.test(path).unignored;
  }
}

/**
 * The last whole name in a pattern, "out" of `/build-*x/out/*.o`; else the first or last letter of one, "b*" of
 * `build-*x*`. Brackets and backslashes may hide a slash.
 */
function findNeededPart(pattern: string): string {
  const names = pattern
    .replace(/(?<![^/])[^/]*[[\\].*$/s, '')
    .split('/')
    .filter(Boolean)
    .reverse();
  const whole = names.find(name => !/[*?]/.test(name));
  const start = names.find(name => /^[^*?]/.test(name));
  const end = names.find(name => /[^*?]$/.test(name));
  return whole ?? (start && `${start.charAt(0)}*`) ?? (end && `*${end.slice(-1)}`) ?? '';
}

function foldCase(text: string): string {
  return FILE_NAMES_IGNORE_CASE ? text.toLowerCase() : text;
}

// Without a sign that has a meaning in patterns: "dist", "dist/"; "/src/gen", "src/gen/"; "tmp-*", "*.log".
const NAME = /^[^*?[\]\\/]+\/?$/;
const PATH = /^\/?[^*?[\]\\/]+(?:\/[^*?[\]\\/]+)*\/?$/;
const NAME_PART = /^(?:([^*?[\]\\/]+)\*|\*([^*?[\]\\/]+))\/?$/;

const FILE_NAMES_IGNORE_CASE = process.platform === 'win32' || process.platform === 'darwin';
