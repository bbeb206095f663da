/**
 * Takes the bodies of old tool results and old media out of a history. Entries, their order and the
 * ids of calls stay, so the conversation remains one that providers accept.
 */
import { ToolNames } from '../../tools/base/toolNames.ts';
import type { Content, Part } from '../content/contentTypes.ts';
import { getFunctionResponseParts, isMediaPart } from '../content/parts.ts';
import { DEFAULT_IMAGE_TOKEN_ESTIMATE } from '../content/tokenEstimates.ts';

// When

export interface ClearingSettings {
  /** Minutes without a request; below zero: never. */
  toolResultsThresholdMinutes?: number;
}

/** After a long pause the provider has forgotten the beginning anyway, so changing it costs nothing. */
export function evaluateTimeBasedTrigger(
  lastCompletionTime: number | undefined,
  { toolResultsThresholdMinutes = 60 }: ClearingSettings,
): { gapMs: number } | undefined {
  // Without a known last answer there is no pause to measure, so even a threshold of 0 does not
  // trigger.
  if (toolResultsThresholdMinutes < 0 || lastCompletionTime === undefined) return undefined;
  const gapMs = Date.now() - lastCompletionTime;
  // The finite check stops a NaN or infinite time. A last answer in the future gives a negative
  // gap, which fails against a threshold of 0 or more.
  const isLong = Number.isFinite(gapMs) && gapMs >= toolResultsThresholdMinutes * 60_000;
  return isLong ? { gapMs } : undefined;
}

/**
 * The environment text wins over the setting if it is a whole number. '12' with setting 8 gives
 * 12, 'x' with 8 gives 8, and 'x' with 0.5 gives the default of 5.
 */
export function resolveKeepRecent(envText?: string, setting?: number): number {
  const text = envText?.trim() ?? '';
  const candidates = [/^-?\d+$/.test(text) ? Number(text) : undefined, setting];
  // At least 1 must remain: `clearOldResults` cuts with `slice(0, -keepRecent)`, and with 0 that
  // slice would be empty, so nothing would be cleared instead of everything.
  return Math.max(1, candidates.find(Number.isSafeInteger) ?? DEFAULT_KEEP_RECENT);
}

const DEFAULT_KEEP_RECENT = 5;

// The pass

export interface ClearingOptions {
  /** How many of the newest of each kind stay as they are. */
  keepRecent: number;
  /** Tells whether what was read of a file is still worth its place. */
  isReadPreserved?: (path: string) => boolean;
}

/** What has left the history. */
export interface ClearedRecord {
  /**
   * Includes results that were cleared only for the media they carried.
   */
  clearedToolResults: number;
  /**
   * Counts parts, not single images: a result with two nested images adds 1.
   */
  clearedMedia: number;
  /**
   * An estimate of what was taken out; the placeholders put in its place are not subtracted.
   */
  tokensSaved: number;
  /** Files whose text the model can no longer see. */
  evictedReadPaths: string[];
}

export interface ClearedHistory {
  history: Content[];
  record: ClearedRecord;
}

/** Nothing when there is nothing to gain. */
export function clearOldResults(
  history: readonly Content[],
  { keepRecent, isReadPreserved }: ClearingOptions,
): ClearedHistory | undefined {
  // Each kind has its own list, so `keepRecent` applies to each separately. Preserved reads are
  // already gone from the tool list and use up none of its places.
  const lists = Object.values(collectCompactablePartRefs(history, isReadPreserved));
  // The lists run from oldest to newest, so this drops the tail that stays: five refs with
  // `keepRecent` 2 leave the first three.
  const old = lists.flatMap(refs => refs.slice(0, -keepRecent));
  // Worth is judged only after the cut. Errors and results already cleared therefore still count
  // among the newest, and a second pass does not reach further forward because of them.
  const chosen = old.filter(ref => isWorthClearing(getPart(history, ref), ref.kind));
  if (chosen.length === 0) return undefined;

  const clearMap = buildClearMap(chosen);
  const cleared = history.map((content, contentIndex) => {
    const kinds = clearMap.get(contentIndex);
    // Untouched entries stay the same objects; changed ones are copies, so the caller's history is
    // not modified.
    if (!kinds) return content;
    const parts = content.parts?.map((part, partIndex) => {
      const kind = kinds.get(partIndex);
      return kind ? clearPart(part, kind) : part;
    });
    return { ...content, parts };
  });
  // The record is read from the original history, since the cleared one no longer holds the texts
  // to measure.
  return { history: cleared, record: describeCleared(history, chosen) };
}

/** Whether a text only stands where media once stood. */
export function isClearedMediaPlaceholder(text: string): boolean {
  return text === CLEARED_MEDIA;
}

/**
 * This text is also the mark by which `isCleared` recognises the work of an earlier pass.
 */
export const CLEARED_TOOL_RESULT = '[Earlier tool result removed to save context]';
export const CLEARED_MEDIA = '[Earlier media removed to save context]';

// Candidates

/**
 * - "tool": the result of a tool whose results can be had again
 * - "nested-media": any other result that carries media
 * - "media": media of the user's own
 */
export type CompactableKind = 'tool' | 'nested-media' | 'media';

/**
 * A position, valid only for a history with the same entries and parts in the same order. The
 * clearing pass keeps both, so refs fit its input and its output alike.
 */
export interface CompactablePartRef {
  contentIndex: number;
  partIndex: number;
  kind: CompactableKind;
}

export interface CompactablePartRefs {
  tool: CompactablePartRef[];
  media: CompactablePartRef[];
  nestedMedia: CompactablePartRef[];
}

/**
 * Lists the candidates of each kind in history order, which the cut in `clearOldResults` relies
 * on. Only `user` entries are looked at, so media in a model's answer is left alone.
 */
export function collectCompactablePartRefs(
  history: readonly Content[],
  isReadPreserved?: (path: string) => boolean,
): CompactablePartRefs {
  const refs = history.flatMap(({ role, parts = [] }, contentIndex) =>
    parts.flatMap((part, partIndex) => {
      const kind = role === 'user' ? getKind(part) : undefined;
      return kind ? [{ contentIndex, partIndex, kind }] : [];
    }),
  );
  const tool = refs.filter(ref => ref.kind === 'tool');
  const preserved = isReadPreserved
    ? buildPreservedReadRefs(history, tool, isReadPreserved)
    : new Set<string>();
  return {
    tool: tool.filter(ref => !preserved.has(keyOf(ref))),
    media: refs.filter(ref => ref.kind === 'media'),
    nestedMedia: refs.filter(ref => ref.kind === 'nested-media'),
  };
}

/** Which files the calls of each id have named. Some providers use an id twice. */
export type CallPathMap = ReadonlyMap<string, readonly string[]>;

/**
 * Results carry only an id and a tool name, so the file has to be looked up in the call. Calls
 * without an id or a non-empty string path are skipped.
 */
export function buildCallIdToFilePath(history: readonly Content[]): CallPathMap {
  const paths = new Map<string, string[]>();
  for (const { role, parts = [] } of history) {
    if (role !== 'model') continue;
    for (const { functionCall } of parts) {
      const path = functionCall?.args?.['file_path'];
      if (!functionCall?.id || typeof path !== 'string' || !path) continue;
      if (!FILE_PATH_TOOLS.has(functionCall.name ?? '')) continue;
      // Appends instead of overwriting: if one id names `a` and later `b`, the map holds both, and
      // readers can tell that the result's file is uncertain.
      paths.set(functionCall.id, [...(paths.get(functionCall.id) ?? []), path]);
    }
  }
  return paths;
}

export function getFilePathsForResponse(part: Part, callPaths: CallPathMap): string[] | undefined {
  const { id, name } = part.functionResponse ?? {};
  if (!id || !name || !FILE_PATH_TOOLS.has(name)) return undefined;
  // Repeated paths collapse, so an id used twice for the same file still gives one path. An
  // unknown id gives an empty set and thus undefined.
  const paths = [...new Set(callPaths.get(id))];
  return paths.length > 0 ? paths : undefined;
}

export function buildPreservedReadRefs(
  history: readonly Content[],
  refs: readonly CompactablePartRef[],
  isReadPreserved: (path: string) => boolean,
): Set<string> {
  const callPaths = buildCallIdToFilePath(history);
  const preserved = refs.filter(ref => {
    const part = getPart(history, ref);
    if (part?.functionResponse?.name !== ToolNames.READ_FILE || isError(part)) return false;
    // With a reused id, all its files must be worth keeping. If no path is known, the result is
    // not preserved.
    return getFilePathsForResponse(part, callPaths)?.every(isReadPreserved) ?? false;
  });
  return new Set(preserved.map(keyOf));
}

/** Files that the model has written itself and whose result still stands there. */
export function buildKeptFilePaths(
  history: readonly Content[],
  refs: readonly CompactablePartRef[],
  keptKeys: ReadonlySet<string>,
  callPaths: CallPathMap,
): Set<string> {
  const paths = new Set<string>();
  for (const ref of refs) {
    const part = keptKeys.has(keyOf(ref)) ? getPart(history, ref) : undefined;
    if (part?.functionResponse?.name !== ToolNames.WRITE_FILE) continue;
    if (isError(part) || isCleared(part)) continue;
    // A path counts only if it is the single one for its id; with two, it is unclear which file
    // this result belongs to.
    const [path, ...others] = getFilePathsForResponse(part, callPaths) ?? [];
    if (path !== undefined && others.length === 0) paths.add(path);
  }
  return paths;
}

export type ClearMap = ReadonlyMap<number, ReadonlyMap<number, CompactableKind>>;

/**
 * Groups refs by entry and then by part, so the pass can skip an entry with one lookup.
 */
export function buildClearMap(refs: readonly CompactablePartRef[]): ClearMap {
  const map = new Map<number, Map<number, CompactableKind>>();
  for (const { contentIndex, partIndex, kind } of refs) {
    const kinds = map.get(contentIndex) ?? new Map<number, CompactableKind>();
    map.set(contentIndex, kinds.set(partIndex, kind));
  }
  return map;
}

// Sizes

export function estimatePartTokens(part: Part): number {
  // A text of 400 characters counts as 100 tokens, and each nested media part adds the fixed image
  // estimate. An error without `output` adds nothing for text.
  if (part.functionResponse?.response) {
    const { output } = part.functionResponse.response;
    const media = (getFunctionResponseParts(part) ?? []).filter(isMediaPart).length;
    const text = typeof output === 'string' ? Math.ceil(output.length / CHARS_PER_TOKEN) : 0;
    return text + media * DEFAULT_IMAGE_TOKEN_ESTIMATE;
  }
  return isMediaPart(part) ? DEFAULT_IMAGE_TOKEN_ESTIMATE : 0;
}

/** What could be gained by clearing the text of a result. */
export function getToolOutputChars(part: Part | undefined): number {
  if (!part?.functionResponse || !COMPACTABLE_TOOLS.has(part.functionResponse.name)) return 0;
  const { output } = part.functionResponse.response;
  // Errors and results already cleared offer no gain, whatever their length.
  return typeof output === 'string' && !isError(part) && !isCleared(part) ? output.length : 0;
}

const CHARS_PER_TOKEN = 4;

const COMPACTABLE_TOOLS: ReadonlySet<string> = new Set([
  ToolNames.READ_FILE,
  ToolNames.SHELL,
  ToolNames.GREP_SEARCH,
  ToolNames.GLOB,
  ToolNames.LIST_DIRECTORY,
  ToolNames.WEB_FETCH,
  ToolNames.WEB_SEARCH,
  ToolNames.EDIT,
  ToolNames.WRITE_FILE,
  ToolNames.NOTEBOOK_EDIT,
]);

/** Their calls name one file, in `file_path`. */
export const FILE_PATH_TOOLS: ReadonlySet<string> = new Set([
  ToolNames.READ_FILE,
  ToolNames.EDIT,
  ToolNames.WRITE_FILE,
]);

/**
 * The tool name is tested before the media, so a listed tool's result with an image is of kind
 * "tool" and loses both text and image.
 */
function getKind(part: Part): CompactableKind | undefined {
  if (part.functionResponse) {
    if (COMPACTABLE_TOOLS.has(part.functionResponse.name)) return 'tool';
    return hasNestedMedia(part) ? 'nested-media' : undefined;
  }
  return isMediaPart(part) ? 'media' : undefined;
}

function isWorthClearing(part: Part | undefined, kind: CompactableKind): boolean {
  // The other two kinds were given only to parts that hold media, so they need no test of size.
  if (!part || kind !== 'tool') return part !== undefined;
  if (isError(part)) return false;
  // The output must be longer than the notice that replaces it, or the history would not shrink.
  // Nested media is reason enough even beside a short text.
  return getToolOutputChars(part) > CLEARED_TOOL_RESULT.length || hasNestedMedia(part);
}

function clearPart(part: Part, kind: CompactableKind): Part {
  const { functionResponse } = part;
  if (!functionResponse) return { text: CLEARED_MEDIA };
  if (kind === 'tool') {
    // The id and name stay in `rest`, so the result still matches its call. All nested parts go,
    // texts included.
    const { parts: _, ...rest } = functionResponse;
    return { functionResponse: { ...rest, response: { output: CLEARED_TOOL_RESULT } } };
  }
  // Here the response and nested texts stay; each media part is replaced in its own place.
  const parts = functionResponse.parts?.map(it => (isMediaPart(it) ? { text: CLEARED_MEDIA } : it));
  return { functionResponse: { ...functionResponse, parts } };
}

function describeCleared(
  history: readonly Content[],
  cleared: readonly CompactablePartRef[],
): ClearedRecord {
  const callPaths = buildCallIdToFilePath(history);
  const clearedKeys = new Set(cleared.map(keyOf));
  // Collected without `isReadPreserved`, so this covers every tool result that was not cleared,
  // preserved reads included.
  const kept = collectCompactablePartRefs(history).tool.filter(ref => !clearedKeys.has(keyOf(ref)));
  const keptPaths = buildKeptFilePaths(history, kept, new Set(kept.map(keyOf)), callPaths);
  const parts = cleared.flatMap(ref => getPart(history, ref) ?? []);
  // A cleared read of `d` is not reported as evicted if a successful write of `d` remains, because
  // that call still holds the text.
  const readPaths = parts
    .filter(part => part.functionResponse?.name === ToolNames.READ_FILE)
    .flatMap(part => getFilePathsForResponse(part, callPaths) ?? []);
  const clearedToolResults = cleared.filter(ref => ref.kind === 'tool').length;
  return {
    clearedToolResults,
    clearedMedia: cleared.length - clearedToolResults,
    tokensSaved: parts.reduce((sum, part) => sum + estimatePartTokens(part), 0),
    evictedReadPaths: [...new Set(readPaths)].filter(path => !keptPaths.has(path)),
  };
}

/**
 * The separator keeps positions apart: 1 and 11 give `1:11`, while 11 and 1 give `11:1`.
 */
function keyOf({ contentIndex, partIndex }: CompactablePartRef): string {
  return `${contentIndex}:${partIndex}`;
}

function getPart(
  history: readonly Content[],
  { contentIndex, partIndex }: CompactablePartRef,
): Part | undefined {
  return history[contentIndex]?.parts?.[partIndex];
}

function hasNestedMedia(part: Part): boolean {
  return (getFunctionResponseParts(part) ?? []).some(isMediaPart);
}

/**
 * The presence of the key decides, so an `error` with an empty value still marks a failure.
 */
function isError(part: Part): boolean {
  return part.functionResponse?.response !== undefined && 'error' in part.functionResponse.response;
}

function isCleared(part: Part): boolean {
  return part.functionResponse?.response['output'] === CLEARED_TOOL_RESULT;
}
