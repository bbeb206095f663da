/** Entered lines that can be called back: shell commands in a file, and the walk through any list. */
import { appendFile, chmod, mkdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { atomicWriteFile } from '@tarn-code/core/utils/files/atomicWrite';
import { withFileLock } from '@tarn-code/core/utils/files/fileLock';
import { readMember } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { sanitizeSensitiveText } from '../../text/textSanitising.ts';

export function getShellHistoryPath(targetDir: string): string {
  return path.join(new Storage(targetDir).getProjectDir(), 'shell-history');
}

/** The entries, oldest first. */
export async function readHistoryFile(filePath: string): Promise<string[]> {
  try {
    const text = await readFile(filePath, 'utf8');
    return parseHistory(text) ?? parseLegacyHistory(text);
  } catch (error) {
    const isMissing = hasErrorCode(error, 'ENOENT');
    if (!isMissing) logger.error('Error reading history:', error);
    return [];
  }
}

/** Adds an entry unless it holds a secret. Several sessions may do so at once. */
export async function addToHistoryFile(filePath: string, entry: string): Promise<void> {
  if (sanitizeSensitiveText(entry, Number.POSITIVE_INFINITY) !== entry) return;
  try {
    await mkdir(path.dirname(filePath), { recursive: true, mode: 0o700 });
    await withFileLock(filePath, () => appendEntry(filePath, entry));
  } catch (error) {
    logger.warn('A shell command is missing in the history:', error);
  }
}

async function appendEntry(filePath: string, entry: string): Promise<void> {
  const text = await readFile(filePath, 'utf8').catch(() => '');
  const known = parseHistory(text);
  if (known && known.length < MAX_STORED) {
    // A writer that was killed may have left half a line.
    const gap = text.endsWith('\n') ? '' : '\n';
    await appendFile(filePath, `${gap}${JSON.stringify(entry)}\n`);
    await chmod(filePath, 0o600);
    return;
  }
  const entries = [...(known ?? parseLegacyHistory(text)), entry].slice(-KEPT_AFTER_CUT);
  const lines = [HEADER, ...entries].map(each => `${JSON.stringify(each)}\n`);
  await atomicWriteFile(filePath, lines.join(''), { mode: 0o600, forceMode: true });
}

const HEADER = { format: 2 };
const MAX_STORED = 1_200;
const KEPT_AFTER_CUT = 1_000;

/** Nothing for a file of the older form. */
function parseHistory(text: string): string[] | undefined {
  const [header = '', ...lines] = text.split('\n');
  if (readMember(parseJson(header), 'format') !== HEADER.format) return undefined;
  return lines.map(parseJson).filter(entry => typeof entry === 'string');
}

/** One entry a line; a backslash at the end, unless escaped itself, goes on with the next one. */
function parseLegacyHistory(text: string): string[] {
  const entries: string[] = [];
  let open: string | undefined;
  for (const line of text.split(/\r?\n/)) {
    if (line.trim() === '') continue;
    const entry: string = open === undefined ? line : `${open} ${line}`;
    const backslashes = /(?<!\\)\\*$/.exec(line)?.[0].length ?? 0;
    open = backslashes % 2 === 1 ? entry.slice(0, -1) : undefined;
    if (open === undefined) entries.push(entry);
  }
  return open === undefined ? entries : [...entries, open];
}

/** Walks through earlier entries, and back to what the user was writing. */
export class HistoryWalk {
  /** Newest first. */
  private entries: readonly string[] = [];
  private position = -1;
  /** What stood in the input at each place that was left; -1 is what the user was writing. */
  private readonly left = new Map<number, string>();

  setEntries(entries: readonly string[]): void {
    this.entries = withoutRepetitions(entries);
    this.reset();
  }

  add(entry: string): void {
    this.setEntries([entry, ...this.entries]);
  }

  /** For entries that are loaded when others may have been added, or looked at, already. */
  addOlder(entries: readonly string[]): void {
    this.entries = withoutRepetitions([...this.entries, ...entries]);
  }

  /** An entry that is being written again. */
  dropNewest(entry: string): void {
    if (this.entries[0] === entry) this.setEntries(this.entries.slice(1));
  }

  get isWalking(): boolean {
    return this.position !== -1;
  }

  getEntries(): readonly string[] {
    return this.entries;
  }

  /** The next older entry, or nothing behind the last. `current` is there again on the way back. */
  navigateUp(current: string): string | undefined {
    return this.position + 1 < this.entries.length ? this.go(1, current) : undefined;
  }

  /** The next newer one; in the end what the user was writing. */
  navigateDown(current: string): string | undefined {
    return this.position === -1 ? undefined : this.go(-1, current);
  }

  private go(step: 1 | -1, current: string): string {
    this.left.set(this.position, current);
    this.position += step;
    return this.left.get(this.position) ?? this.entries[this.position] ?? '';
  }

  reset(): void {
    this.position = -1;
    this.left.clear();
  }
}

function withoutRepetitions(entries: readonly string[]): string[] {
  return entries.filter((entry, index) => entry && entry !== entries[index - 1]);
}

const logger = createDebugLogger('INPUT_HISTORY');
