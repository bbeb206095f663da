// Looks for a text in what user and model have said to each other, as a reader of the conversation
// sees it.
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { readByteLines } from '../reader/byteLines.ts';
import { CooperativeReadScheduler } from '../reader/cooperativeReads.ts';
import { parseSegment } from '../reader/transcriptIndex.ts';
import type { ChatRecord } from '../records/chatRecord.ts';
import { projectUserTranscriptForDisplay } from '../replay/userDisplay.ts';
import { joinTextParts } from './sessionLabels.ts';
import { describeTranscript, listTranscriptsByTime, type SessionListItem } from './sessionList.ts';
import { MAX_FILES_TO_PROCESS } from './sessionLocation.ts';
import type { ProjectStore } from './sessionPaths.ts';
import { readRecordType } from './transcriptEnds.ts';

export interface ContentSearchOptions {
  /** Enough is found with so many sessions. */
  maxResults?: number;
  signal?: AbortSignal;
}

export interface ContentMatch {
  session: SessionListItem;
  /** The first place where the text was found. */
  snippet: string;
}

/** One match for each session, the most recent session first. */
export async function searchSessionContent(
  store: ProjectStore,
  query: string,
  { maxResults = 20, signal }: ContentSearchOptions = {},
): Promise<ContentMatch[]> {
  const wanted = normalizeSigma(collapse(query).toLowerCase());
  const found: ContentMatch[] = [];
  if (!wanted) return found;
  const scheduler = new CooperativeReadScheduler();
  const files = await listTranscriptsByTime(store, 'active');
  for (const file of files.slice(0, MAX_FILES_TO_PROCESS)) {
    if (found.length >= maxResults) break;
    try {
      const snippet = await findInTranscript(file.path, wanted, scheduler, signal);
      const session = snippet === undefined ? undefined : await describeTranscript(store, file);
      if (session && snippet !== undefined) found.push({ session, snippet });
    } catch (error) {
      signal?.throwIfAborted();
      // The others can still be searched.
      if (!hasErrorCode(error, 'ENOENT'))
        store.warn(`The session ${file.sessionId} can't be searched: ${error}`);
    }
  }
  return found;
}

async function findInTranscript(
  path: string,
  wanted: string,
  scheduler: CooperativeReadScheduler,
  signal: AbortSignal | undefined,
): Promise<string | undefined> {
  for (const { bytes: line } of readByteLines(path)) {
    await scheduler.afterUnit(line.length);
    signal?.throwIfAborted();
    if (!maySpeak(line)) continue;
    for (const record of parseSegment(line, path)) {
      const text = collapse(extractRecordSearchText(record));
      const index = indexOfCaseInsensitive(text, wanted);
      if (index >= 0) return buildSearchSnippet(text, wanted, index);
    }
  }
  return undefined;
}

/** The longest lines are results of tools. */
function maySpeak(line: Buffer): boolean {
  const type = readRecordType(line);
  return type === undefined || type === 'user' || type === 'assistant';
}

export function extractRecordSearchText(record: ChatRecord): string {
  const { type, subtype, message } = record;
  if (subtype !== undefined || (type !== 'user' && type !== 'assistant')) return '';
  if (type === 'assistant') return joinTextParts(message?.parts ?? []);
  const { displayText, parts } = projectUserTranscriptForDisplay(record);
  return displayText ?? joinTextParts(parts);
}

/** Where a text holds the query, which is in lower case and has no final sigma. */
export function indexOfCaseInsensitive(text: string, lowerCasedQuery: string): number {
  const mayReject = !HAS_LONE_SURROGATE.test(lowerCasedQuery);
  if (mayReject && !normalizeSigma(text.toLowerCase()).includes(lowerCasedQuery)) return -1;
  // Some letters become longer in lower case, so that places in the two texts differ.
  let folded = '';
  const origins: number[] = [];
  let index = 0;
  for (const character of text) {
    const lower = normalizeSigma(character.toLowerCase());
    for (let unit = 0; unit < lower.length; unit++) origins.push(index);
    folded += lower;
    index += character.length;
  }
  const found = folded.indexOf(lowerCasedQuery);
  return found < 0 ? -1 : (origins[found] ?? -1);
}

const HAS_LONE_SURROGATE = /[\uD800-\uDBFF](?![\uDC00-\uDFFF])|(?<![\uD800-\uDBFF])[\uDC00-\uDFFF]/;

/** At the end of a word the letter has another form, which depends on what follows. */
function normalizeSigma(text: string): string {
  return text.replaceAll('ς', 'σ');
}

export function buildSearchSnippet(
  text: string,
  lowerCasedQuery: string,
  matchIndex: number,
): string {
  let start = Math.max(0, matchIndex - SEARCH_SNIPPET_CONTEXT);
  let end = Math.min(text.length, matchIndex + lowerCasedQuery.length + 2 * SEARCH_SNIPPET_CONTEXT);
  if (start > 0 && isBetween(text.charCodeAt(start), 0xdc00, 0xdfff)) start--;
  const isCut = end < text.length && end > start;
  if (isCut && isBetween(text.charCodeAt(end - 1), 0xd800, 0xdbff)) end--;
  return `${start > 0 ? '...' : ''}${text.slice(start, end)}${end < text.length ? '...' : ''}`;
}

export const SEARCH_SNIPPET_CONTEXT = 60;

function isBetween(unit: number, first: number, last: number): boolean {
  return unit >= first && unit <= last;
}

function collapse(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}
