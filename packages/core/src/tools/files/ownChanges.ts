/**
 * An answer often changes several places of one file. The user is asked about all of them first, so
 * each but the first then meets another text than was shown: the one that the agent
 * itself has made of it by then.
 */
import type { FileReadCache } from '../../files/fileReadCache.ts';
import { digestText } from '../../utils/text/digestText.ts';

interface OwnText {
  digest: string;
  /** Of the texts from which it came, change by change. */
  earlier: Set<string>;
}

export function noteOwnChange(
  cache: FileReadCache,
  filePath: string,
  before: string | null,
  after: string,
): void {
  const texts = textsOf.get(cache) ?? new Map<string, OwnText>();
  textsOf.set(cache, texts);
  const start = digestOf(before);
  const known = texts.get(filePath);
  const earlier = known?.digest === start ? known.earlier : new Set<string>();
  texts.set(filePath, { digest: digestOf(after), earlier: earlier.add(start) });
}

/** Whether only the agent's own changes lie between the two texts. */
export function isOwnChange(
  cache: FileReadCache,
  filePath: string,
  shownText: string | null,
  currentText: string | null,
): boolean {
  const own = textsOf.get(cache)?.get(filePath);
  return own?.digest === digestOf(currentText) && own.earlier.has(digestOf(shownText));
}

/** By the record that each agent of a session keeps for itself. */
const textsOf = new WeakMap<FileReadCache, Map<string, OwnText>>();

function digestOf(text: string | null): string {
  return digestText(text ?? '');
}
