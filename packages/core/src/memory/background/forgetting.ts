/** Takes out of the memories what the user wants to be forgotten. */
import { readFile, rm } from 'node:fs/promises';
import { type ConversationQueryConfig, runSideQuery } from '../../engine/sideRequests/sideQuery.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { atomicWriteFile } from '../../utils/files/atomicWrite.ts';
import { tildeifyPath } from '../../utils/paths/paths.ts';
import { splitFrontMatter } from '../../utils/text/frontMatter.ts';
import { normalizeContent, sanitizeLine } from '../../utils/text/sanitizeText.ts';
import { normalizeRecallText } from '../recall/lexicalScore.ts';
import { parseEntries } from '../store/memoryEntries.ts';
import { updateMetadata } from '../store/memoryFiles.ts';
import { rebuildManagedAutoMemoryIndex, rebuildUserAutoMemoryIndex } from '../store/memoryIndex.ts';
import { isAutoMemPath } from '../store/memoryPaths.ts';
import {
  type AutoMemoryTopicDocument,
  type AutoMemoryType,
  scanAutoMemoryTopicDocuments,
  scanUserAutoMemoryTopicDocuments,
} from '../store/topicDocuments.ts';
import { FORGET_INSTRUCTION } from './memoryAgentPrompts.ts';

export type StorageScope = 'project' | 'user';

/**
 * Enough to find an entry again later. The file path and the summary must agree, while the index
 * is a first guess that may be out of date.
 */
export interface ForgetMatch {
  topic: AutoMemoryType;
  summary: string;
  filePath: string;
  /** Its place in the document when it was found. */
  entryIndex: number;
}

/**
 * A match with what is needed to choose it: text to search, age to sort by and an id for the model
 * to answer with. Both ways of choosing strip this down with toMatch before they return.
 */
export interface ForgetCandidate extends ForgetMatch {
  /**
   * Scope, relative path and index, as in "project:style.md#1". The index belongs to one listing,
   * so an id should not be kept beyond it.
   */
  id: string;
  storageScope: StorageScope;
  why?: string;
  howToApply?: string;
  /** What its document says of itself. */
  about: string;
  /**
   * Taken from the document, so the entries of one file are equally old.
   */
  mtimeMs: number;
}

export interface ForgetSelection {
  matches: ForgetMatch[];
  /**
   * 'none' means that there were no candidates or that the words matched nothing. A model that
   * picks nothing still counts as 'model'.
   */
  strategy: 'heuristic' | 'none' | 'model';
}

export interface ForgetOptions {
  abortSignal?: AbortSignal;
  /** 5 unless told otherwise. */
  limit?: number;
  /**
   * Without it, both scopes are searched.
   */
  scope?: StorageScope;
  /** With it, the model chooses; without it, the words decide. */
  config?: ConversationQueryConfig;
}

/**
 * The touched topics and scopes are derived from what was removed, not from what was asked for.
 */
export interface ForgetResult {
  query: string;
  removedEntries: ForgetMatch[];
  touchedTopics: AutoMemoryType[];
  touchedScopes: StorageScope[];
  /** For the user. */
  systemMessage?: string;
}

/** Deletes without asking, so never more than a few. */
export async function forgetManagedAutoMemoryEntries(
  projectRoot: string,
  request: string,
  options: ForgetOptions = {},
  now = new Date(),
): Promise<ForgetResult> {
  options.abortSignal?.throwIfAborted();
  const query = request.trim();
  if (!query) return { query, removedEntries: [], touchedTopics: [], touchedScopes: [] };
  // The limit stands after the spread, so it replaces a larger or smaller one from the caller.
  const limited = { ...options, limit: MAX_UNCONFIRMED_FORGET_DELETIONS };
  const { matches } = await selectManagedAutoMemoryForgetCandidates(projectRoot, query, limited);
  const removal = await removeMatches(projectRoot, matches, options.abortSignal, now);
  return { query, ...removal };
}

/**
 * Reads and chooses, but deletes nothing; the matches go to removeMatches. An empty answer from
 * the model is accepted as it is, and only an error leads on to the comparison of words.
 */
export async function selectManagedAutoMemoryForgetCandidates(
  projectRoot: string,
  request: string,
  { abortSignal, limit = MAX_UNCONFIRMED_FORGET_DELETIONS, scope, config }: ForgetOptions = {},
): Promise<ForgetSelection> {
  abortSignal?.throwIfAborted();
  const candidates = await listCandidates(projectRoot, scope);
  if (candidates.length === 0) return { matches: [], strategy: 'none' };
  if (config) {
    try {
      // The await matters: without it a rejected promise would leave the function past the catch,
      // and there would be no fallback.
      return await selectByModel(config, candidates, request, limit, abortSignal);
    } catch (error) {
      // A cancelled caller must get the abort, not a choice made by words. The model's own timeout
      // does not set this signal, so that case goes on to the fallback.
      abortSignal?.throwIfAborted();
      logger.warn(
        'Managed auto-memory forget model selection failed; falling back to heuristic:',
        error,
      );
    }
  }
  return selectByHeuristic(candidates, request, limit);
}

const MAX_UNCONFIRMED_FORGET_DELETIONS = 5;

/** Each entry is looked for again: the file may have changed since it was chosen. */
export async function removeMatches(
  projectRoot: string,
  matches: readonly ForgetMatch[],
  signal?: AbortSignal,
  now = new Date(),
): Promise<Omit<ForgetResult, 'query'>> {
  const removedEntries: ForgetMatch[] = [];
  // One pass for each file, with its matches together: the indexes then refer to one reading of
  // it. If each match rewrote the file, the indexes after the first would be off by one.
  for (const filePath of new Set(matches.map(match => match.filePath))) {
    // Looked at between files, so the signal does not stop the work on a file halfway.
    signal?.throwIfAborted();
    const ofFile = matches.filter(match => match.filePath === filePath);
    removedEntries.push(...(await removeFromFile(filePath, ofFile)));
  }
  // What isAutoMemPath does not place in this project counts as the user's.
  const scopes = new Set(
    removedEntries.map(({ filePath }) =>
      isAutoMemPath(filePath, projectRoot) ? ('project' as const) : ('user' as const),
    ),
  );
  // The indexes are rebuilt after the files have changed, and only for scopes that lost something.
  if (scopes.has('user')) await rebuildUserAutoMemoryIndex();
  if (scopes.has('project')) {
    await rebuildManagedAutoMemoryIndex(projectRoot);
    await updateMetadata(projectRoot, now, {});
  }
  const systemMessage = describeRemoval(matches, removedEntries);
  return {
    removedEntries,
    touchedTopics: [...new Set(removedEntries.map(({ topic }) => topic))],
    touchedScopes: [...scopes],
    ...(systemMessage && { systemMessage }),
  };
}

/**
 * Reads the file anew, drops the entries that are meant and writes the rest, or deletes the file.
 * It returns the same match objects that it was given, because describeRemoval compares them by
 * identity.
 */
async function removeFromFile(
  filePath: string,
  matches: readonly ForgetMatch[],
): Promise<ForgetMatch[]> {
  const text = await readFile(filePath, 'utf8').catch(error => {
    // A file that has gone is no error. Its matches come back as not removed and are named in the
    // message. Other read errors are passed on.
    if (hasErrorCode(error, 'ENOENT')) return undefined;
    throw error;
  });
  if (text === undefined) return [];
  const { frontMatter = '', body } = splitFrontMatter(normalizeContent(text));
  const entries = parseEntries(body);
  // Holds the entry objects rather than their summaries, so two entries with the same words stay
  // distinct, and the order of the document is kept.
  const left = new Set(entries);
  // The filter also removes, one entry for each match. Say two entries "A" were found at 0 and 1,
  // and a new fact now stands before them. The first match fails at 0 and takes the "A" at 1; the
  // second finds that one taken and goes on to the "A" at 2.
  const removed = matches.filter(({ entryIndex, summary }) => {
    const isMeant = (it: (typeof entries)[number] | undefined) =>
      it !== undefined && left.has(it) && it.summary === summary;
    const expected = entries[entryIndex];
    const entry = isMeant(expected) ? expected : entries.find(isMeant);
    return entry !== undefined && left.delete(entry);
  });
  // A file with nothing but its header was chosen for what that says.
  const isWhole = left.size === 0 && (removed.length > 0 || entries.length === 0);
  // The file goes when its last entry was taken, or when it had no entries to begin with. One that
  // has entries, none of which matched, stays untouched. With force, a file that is already gone
  // raises no error.
  if (isWhole) await rm(filePath, { force: true });
  else if (removed.length > 0) {
    // Nothing is put between the entries, so the spacing must come from their own texts.
    const kept = [...left].map(entry => entry.text).join('');
    await atomicWriteFile(filePath, `---\n${frontMatter}\n---\n${kept.trim()}\n`);
  }
  // For a file with only a header no entry can match, so the filtered list would be empty although
  // the file was deleted. With the whole file gone, each of its matches counts as removed.
  return isWhole ? [...matches] : removed;
}

function describeRemoval(
  matches: readonly ForgetMatch[],
  removed: readonly ForgetMatch[],
): string | undefined {
  const list = (entries: readonly ForgetMatch[]) =>
    entries.map(
      ({ summary, filePath }) => `- ${sanitizeLine(summary)} (${tildeifyPath(filePath)})`,
    );
  // Works by object identity, so the removed list must hold the very objects of the matches.
  const left = matches.filter(match => !removed.includes(match));
  const lines = [
    ...(removed.length > 0 ? ['Forgotten:', ...list(removed)] : []),
    ...(left.length > 0 ? ['Not removed, because the file has changed:', ...list(left)] : []),
  ];
  return lines.length > 0 ? lines.join('\n') : undefined;
}

// Finding what is meant

async function listCandidates(
  projectRoot: string,
  scope: StorageScope | undefined,
): Promise<ForgetCandidate[]> {
  const list = (documents: readonly AutoMemoryTopicDocument[], storageScope: StorageScope) =>
    documents.flatMap(document => toCandidates(document, storageScope));
  const all = { uncapped: true };
  // A scope that is left out contributes a plain empty array, which Promise.all passes through,
  // and its folder is not scanned.
  const [project, user] = await Promise.all([
    scope === 'user' ? [] : scanAutoMemoryTopicDocuments(projectRoot, all),
    scope === 'project' ? [] : scanUserAutoMemoryTopicDocuments(all),
  ]);
  return [...list(project, 'project'), ...list(user, 'user')];
}

/**
 * Makes one candidate of each entry. They share what the document says of itself, so a request
 * that names the file can select everything in it.
 */
function toCandidates(
  document: AutoMemoryTopicDocument,
  storageScope: StorageScope,
): ForgetCandidate[] {
  const { type: topic, filePath, relativePath, title, description, body, mtimeMs } = document;
  const entries = parseEntries(body);
  // A document without entries still gets one candidate, at index 0 and with its description or
  // title as summary. Otherwise it could not be forgotten at all.
  const shown = entries.length > 0 ? entries : [{ summary: description || title }];
  return shown.map((entry, entryIndex) => ({
    ...entry,
    id: `${storageScope}:${relativePath}#${entryIndex}`,
    storageScope,
    topic,
    filePath,
    entryIndex,
    mtimeMs,
    about: `${title} ${description} ${relativePath}`,
  }));
}

/**
 * Lets the fast model pick ids from a bounded list. It has one attempt and a time limit, and
 * errors are left to the caller, which falls back to the words.
 */
async function selectByModel(
  config: ConversationQueryConfig,
  candidates: readonly ForgetCandidate[],
  request: string,
  limit: number,
  abortSignal: AbortSignal | undefined,
): Promise<ForgetSelection> {
  const offered = selectModelForgetCandidates(candidates, request);
  const text = buildForgetSelectionPrompt(request, offered, limit);
  const { ids } = await runSideQuery<{ ids: string[] }>(config, {
    purpose: 'memory-forget',
    model: config.getFastModel(),
    contents: [{ role: 'user', parts: [{ text }] }],
    schema: {
      type: 'object',
      properties: { ids: { type: 'array', items: { type: 'string' } } },
      required: ['ids'],
    },
    maxAttempts: 1,
    skipOutputLanguagePreference: true,
    abortSignal: AbortSignal.any([
      AbortSignal.timeout(MAX_CHOICE_MS),
      ...(abortSignal ? [abortSignal] : []),
    ]),
  });
  // Filtering the offered candidates by id drops invented ids and counts repeated ones once. The
  // order is that of the offer, not of the answer, and the cut holds the limit even if the model
  // returns more: 7 ids with a limit of 5 leave the first 5 offered.
  const chosen = new Set(ids);
  const matches = offered.filter(({ id }) => chosen.has(id)).slice(0, limit);
  return { matches: matches.map(toMatch), strategy: 'model' };
}

/**
 * Twenty seconds, after which the choice is made by words.
 */
const MAX_CHOICE_MS = 20_000;

/**
 * The limit is only a request to the model here; selectByModel enforces it. Missing reasons are
 * written as "(none)", so each candidate has the same lines.
 */
export function buildForgetSelectionPrompt(
  request: string,
  candidates: readonly ForgetCandidate[],
  limit: number,
): string {
  return [
    ...FORGET_INSTRUCTION,
    `Return at most ${limit} candidate ids.`,
    'Prefer entries that match in meaning, even when they are worded differently.',
    'Return an empty array when nothing should be forgotten.',
    '',
    'Forget request:',
    '<user-content>',
    request.trim(),
    '</user-content>',
    '',
    'Candidates:',
    ...candidates.flatMap((candidate, index) => [
      `Candidate ${index + 1}`,
      `id: ${candidate.id}`,
      `scope: ${candidate.storageScope}`,
      `topic: ${candidate.topic}`,
      `summary: ${candidate.summary}`,
      `why: ${candidate.why ?? '(none)'}`,
      `howToApply: ${candidate.howToApply ?? '(none)'}`,
    ]),
  ].join('\n');
}

/** A request has room for a certain number; each scope gets its share. */
export function selectModelForgetCandidates(
  candidates: readonly ForgetCandidate[],
  request: string,
): ForgetCandidate[] {
  // Up to 60 candidates are offered unranked, in the order of the listing.
  if (candidates.length <= MAX_MODEL_FORGET_CANDIDATES) return [...candidates];
  const query = normalizeRequest(request);
  // Ranking comes before the cut, so that the cut falls on old entries without a match. With 80
  // project and 10 user entries, each scope may have 30; the user needs 10, and the project gets
  // the other 20 as well, which makes 50 and 10.
  const ranked = splitByScope(candidates).map(list => rankScopeForPrompt(list, query));
  const selected = allocatePerScope(ranked, MAX_MODEL_FORGET_CANDIDATES);
  logger.warn(
    `Managed auto-memory forget prompt bounded to ${selected.length} of ${candidates.length} candidates; entries past the bound cannot be selected by the model.`,
  );
  return selected;
}

const MAX_MODEL_FORGET_CANDIDATES = 60;

/**
 * Looks for the whole request as one phrase, not word by word: "use tabs" does not find "tabs are
 * in use". Beyond the limit the newest of each scope win, and the log tells how many were left.
 */
export function selectByHeuristic(
  candidates: readonly ForgetCandidate[],
  request: string,
  limit: number,
): ForgetSelection {
  const query = normalizeRequest(request);
  const matching = candidates.filter(candidate => matchesRequest(candidate, query));
  if (matching.length > limit) {
    logger.warn(
      `Managed auto-memory forget matched ${matching.length} entries but the limit is ${limit}; ${matching.length - limit} matching entries were not deleted.`,
    );
  }
  const matches = allocatePerScope(splitByScope(matching).map(sortNewestFirst), limit);
  return { matches: matches.map(toMatch), strategy: matches.length > 0 ? 'heuristic' : 'none' };
}

/**
 * Puts matches first, and newer before older within both groups. The others stay in the list,
 * since the model may recognise by meaning what the words miss.
 */
export function rankScopeForPrompt(
  candidates: readonly ForgetCandidate[],
  normalizedRequest: string,
): ForgetCandidate[] {
  const newestFirst = sortNewestFirst(candidates);
  const isMatch = (candidate: ForgetCandidate) => matchesRequest(candidate, normalizedRequest);
  return [...newestFirst.filter(isMatch), ...newestFirst.filter(it => !isMatch(it))];
}

/** Shares the budget equally, and gives what one scope doesn't need to the others. */
export function allocatePerScope<Item>(lists: ReadonlyArray<readonly Item[]>, budget: number) {
  // Rounded down, so the shares together cannot exceed the budget; what rounding leaves goes into
  // the rest.
  const share = Math.floor(budget / lists.length);
  const taken = lists.map(list => Math.min(share, list.length));
  let rest = budget - taken.reduce((sum, count) => sum + count, 0);
  // The rest is used up from left to right, so earlier lists are served first. With two long lists
  // and a budget of 5, the first gets 3 and the second 2.
  return lists.flatMap((list, index) => {
    const own = taken[index] ?? 0;
    const more = Math.min(rest, list.length - own);
    rest -= more;
    return list.slice(0, own + more);
  });
}

/**
 * The order matters: the project comes first when a remainder is handed out.
 */
const FORGET_SCOPES: readonly StorageScope[] = ['project', 'user'];

/**
 * A scope without candidates yields an empty list rather than none, and its unused share passes to
 * the other.
 */
function splitByScope(candidates: readonly ForgetCandidate[]): ForgetCandidate[][] {
  return FORGET_SCOPES.map(scope => candidates.filter(it => it.storageScope === scope));
}

function sortNewestFirst(candidates: readonly ForgetCandidate[]): ForgetCandidate[] {
  // The sort makes a copy and is stable, so entries of one file, being equally old, keep their
  // order.
  return candidates.toSorted((one, other) => other.mtimeMs - one.mtimeMs);
}

function matchesRequest(candidate: ForgetCandidate, normalizedRequest: string): boolean {
  const { summary, why = '', howToApply = '', about } = candidate;
  const text = normalizeRequest([summary, why, howToApply, about].join(' '));
  // Each string includes the empty one, so without the first condition a request that normalizes
  // to nothing would select every entry.
  return normalizedRequest !== '' && text.includes(normalizedRequest);
}

/**
 * Request and candidate text both go through here; a difference between the two would make matches
 * fail. Line breaks become single spaces, so a phrase is found across them.
 */
function normalizeRequest(text: string): string {
  return normalizeRecallText(text).replace(/\s+/g, ' ').trim();
}

function toMatch({ topic, summary, filePath, entryIndex }: ForgetCandidate): ForgetMatch {
  return { topic, summary, filePath, entryIndex };
}

const logger = createDebugLogger('MEMORY');
