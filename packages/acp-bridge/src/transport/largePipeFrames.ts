/** Says of an unusually large message what it is and what makes it large, and never what it says. */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { ObservedFrame } from './ndJsonStream.ts';

/**
 * A frame of exactly this size is already described.
 */
export const LARGE_PIPE_FRAME_THRESHOLD_BYTES = 1024 * 1024;

/**
 * `unknown` covers what is no record, and a record with neither a method in text form nor an id
 * together with a result or error.
 */
export type PipeMessageKind = 'request' | 'notification' | 'response' | 'unknown';

/**
 * Tells where the updates were found, if there were any. `jsonrpc_request` also covers
 * notifications other than a proper session update.
 */
export type PipeSourceClass =
  | 'session_update_notification'
  | 'load_session_bulk_replay_response'
  | 'load_updates_response'
  | 'jsonrpc_response'
  | 'jsonrpc_request'
  | 'unknown';

/**
 * Holds sizes, counts and names, but no text of content or output. `updateCount` is set for lists
 * of updates only, and the two `summarized` members only when a list was too long to be looked at
 * whole.
 */
export interface LargeFrameRecord extends UpdateSummary {
  direction: string;
  bytes: number;
  thresholdBytes: number;
  messageKind: PipeMessageKind;
  sourceClass: PipeSourceClass;
  method?: string;
  updateCount?: number;
  summarizedUpdateCount?: number;
  summarizedUpdateStrategy?: 'prefix_and_suffix';
}

/**
 * Describes one update or, after merging, many. With many, the names and the sizes may come from
 * different updates.
 */
export interface UpdateSummary {
  sessionUpdate?: string;
  toolName?: string;
  toolProvenance?: string;
  /** The updates are of several kinds. */
  mixedSessionUpdate?: true;
  /**
   * Bytes of the text in `content`, not of its JSON form. It is left out when there is no text.
   */
  maxContentTextBytes?: number;
  maxRawOutputTextBytes?: number;
  /**
   * Set for output that is no text, whose size must be estimated; text output is measured exactly
   * in `maxRawOutputTextBytes`.
   */
  maxRawOutputApproxBytes?: number;
  maxRawOutputApproxBytesCapped?: true;
  rawOutputKind?: string;
}

/**
 * Finds the kind first, because `getSource` looks in different places for a response and a
 * request. The message is taken as unknown, so a malformed one is described as far as its members
 * can be read.
 */
export function classifyLargePipeFrame(
  { direction, bytes, message }: Omit<ObservedFrame, 'message'> & { message: unknown },
  thresholdBytes = LARGE_PIPE_FRAME_THRESHOLD_BYTES,
): LargeFrameRecord | undefined {
  if (bytes < thresholdBytes) return undefined;
  const messageKind = getMessageKind(message);
  const method = readText(message, 'method');
  const { sourceClass, updates } = getSource(message, messageKind);
  // A notification brings a single update and the responses bring lists. Without a list
  // `summarizeUpdates` adds nothing, so other messages get the general members alone.
  return {
    direction,
    bytes,
    thresholdBytes,
    messageKind,
    sourceClass,
    ...(method !== undefined && { method }),
    ...(sourceClass === 'session_update_notification'
      ? summarizeUpdate(updates)
      : summarizeUpdates(updates)),
  };
}

function getMessageKind(message: unknown): PipeMessageKind {
  if (!isRecord(message)) return 'unknown';
  const hasId = 'id' in message;
  // A method decides before result or error do, so a message with an id, a method and a result is
  // a request.
  if (typeof message['method'] === 'string') return hasId ? 'request' : 'notification';
  return hasId && ('result' in message || 'error' in message) ? 'response' : 'unknown';
}

function getSource(
  message: unknown,
  kind: PipeMessageKind,
): { sourceClass: PipeSourceClass; updates?: unknown } {
  if (kind === 'unknown') return { sourceClass: 'unknown' };
  if (kind === 'response') {
    const result = readMember(message, 'result');
    // A replay in `_meta` goes before a plain `updates` list; if a result has both, only the
    // replay is summarized.
    const replay = findReplay(readMember(result, '_meta'));
    if (replay) return { sourceClass: 'load_session_bulk_replay_response', updates: replay };
    const updates = readMember(result, 'updates');
    return Array.isArray(updates)
      ? { sourceClass: 'load_updates_response', updates }
      : { sourceClass: 'jsonrpc_response' };
  }
  const update = readMember(readMember(message, 'params'), 'update');
  // With an id, even `session/update` is classed as an ordinary request.
  const isUpdate = kind === 'notification' && readText(message, 'method') === 'session/update';
  return isUpdate && isRecord(update)
    ? { sourceClass: 'session_update_notification', updates: update }
    : { sourceClass: 'jsonrpc_request' };
}

/** A loaded session may bring its history along, in a record of its own. */
function findReplay(meta: unknown): unknown {
  if (!isRecord(meta)) return undefined;
  // The name of the entry doesn't matter. If several entries have lists, the first in the order of
  // the members is used.
  return Object.values(meta)
    .map(entry => readMember(entry, 'updates'))
    .find(Array.isArray);
}

function summarizeUpdates(updates: unknown): Partial<LargeFrameRecord> {
  if (!Array.isArray(updates)) return {};
  // Bounds the work for long histories. A list of exactly 200 is still looked at whole; of 251,
  // the updates 0 to 99 and 151 to 250 are.
  const isLong = updates.length > MAX_SUMMARIZED_UPDATES;
  const chosen: unknown[] = isLong
    ? [
        ...updates.slice(0, SUMMARIZED_UPDATE_PREFIX_COUNT),
        ...updates.slice(-SUMMARIZED_UPDATE_SUFFIX_COUNT),
      ]
    : updates;
  // An empty list gives `updateCount: 0` and nothing more, as the reduction starts from an empty
  // summary.
  return {
    updateCount: updates.length,
    ...(isLong && {
      summarizedUpdateCount: chosen.length,
      summarizedUpdateStrategy: 'prefix_and_suffix',
    }),
    ...chosen.map(summarizeUpdate).reduce(mergeSummaries, {}),
  };
}

function summarizeUpdate(update: unknown): UpdateSummary {
  const meta = readMember(update, '_meta');
  const sessionUpdate = readText(update, 'sessionUpdate');
  const toolName = readText(meta, 'toolName');
  const toolProvenance = readText(meta, 'provenance');
  const textBytes = contentTextBytes(readMember(update, 'content'));
  // Missing and empty names are left out rather than set to undefined. That matters for
  // `mergeSummaries`: an undefined member of the earlier summary would hide the name in a later
  // one.
  return {
    ...(sessionUpdate && { sessionUpdate }),
    ...(toolName && { toolName }),
    ...(toolProvenance && { toolProvenance }),
    ...(textBytes > 0 && { maxContentTextBytes: textBytes }),
    ...summarizeRawOutput(readMember(update, 'rawOutput')),
  };
}

function summarizeRawOutput(output: unknown): UpdateSummary {
  // Null is treated like a missing output, so it gets no `rawOutputKind`.
  if (output === undefined || output === null) return {};
  if (typeof output === 'string') {
    return { maxRawOutputTextBytes: Buffer.byteLength(output), rawOutputKind: 'text' };
  }
  // Estimated instead of serialized, so that describing a huge output doesn't build a second copy
  // of it as text.
  const { bytes, isCapped } = countApproximateJsonBytes(output);
  return {
    maxRawOutputApproxBytes: bytes,
    ...(isCapped && { maxRawOutputApproxBytesCapped: true }),
    rawOutputKind: Array.isArray(output) ? 'list' : typeof output,
  };
}

/** The largest of each size, and the names that belong to the first update that has them. */
function mergeSummaries(sum: UpdateSummary, next: UpdateSummary): UpdateSummary {
  // `sum` keeps the first kind it met, so comparing each later update with that one is enough.
  // Once set, the mark stays.
  const isMixed =
    sum.mixedSessionUpdate ||
    (sum.sessionUpdate !== undefined &&
      next.sessionUpdate !== undefined &&
      sum.sessionUpdate !== next.sessionUpdate);
  // `sum` is spread last, so the names of earlier updates win. This would keep the earlier sizes
  // too, which is why the loop below sets the larger ones.
  const merged: UpdateSummary = { ...next, ...sum, ...(isMixed && { mixedSessionUpdate: true }) };
  for (const name of SIZES) {
    const size = Math.max(sum[name] ?? 0, next[name] ?? 0);
    if (size > 0) merged[name] = size;
  }
  return merged;
}

/**
 * Each size that is to be merged as a maximum must be listed here; otherwise the first value found
 * would stand.
 */
const SIZES = ['maxContentTextBytes', 'maxRawOutputTextBytes', 'maxRawOutputApproxBytes'] as const;

/**
 * Adds up the text at all levels. For `[{ content: { text: 'four' } }]` the list is at depth 0,
 * the part at 1 and the inner record at 2, which gives 4 bytes.
 */
export function contentTextBytes(content: unknown, depth = 0): number {
  // Levels 0 to 8 are counted and deeper ones add nothing. The limit also ends the walk through
  // content that contains itself.
  if (depth > MAX_CONTENT_DEPTH) return 0;
  if (typeof content === 'string') return Buffer.byteLength(content);
  if (Array.isArray(content)) {
    return content.reduce<number>((sum, part) => sum + contentTextBytes(part, depth + 1), 0);
  }
  if (!isRecord(content)) return 0;
  const own = Buffer.byteLength(readText(content, 'text') ?? '');
  return 'content' in content ? own + contentTextBytes(content['content'], depth + 1) : own;
}

/** Escapes are not counted, and counting stops at the budget. */
export function countApproximateJsonBytes(
  value: unknown,
  budget = APPROXIMATE_BUDGET_BYTES,
): { bytes: number; isCapped: boolean } {
  // The counter may go past the budget by its last step, so the result is cut back to it.
  const count = new ApproximateCount(budget);
  count.add(value, 0);
  return { bytes: Math.min(count.bytes, budget), isCapped: count.isCapped };
}

/**
 * Walks a value and adds up what its JSON would take. `add` picks the rule for each value and
 * calls itself through the containers; `grow` keeps the sum. When `isCapped` is set, by the
 * budget, the depth or a cycle, the walk winds down and the sum is only a lower estimate.
 */
class ApproximateCount {
  bytes = 0;
  isCapped = false;
  private readonly budget: number;
  /**
   * The containers around the present value, not all that were seen. A value that occurs twice
   * side by side is therefore counted twice, as JSON writes it twice.
   */
  private readonly open = new Set<object>();

  constructor(budget: number) {
    this.budget = budget;
  }

  /** False for what has no form in JSON. */
  add(value: unknown, depth: number): boolean {
    // True although nothing was counted, so that the caller doesn't add the four bytes of a
    // `null`.
    if (this.isCapped) return true;
    if (typeof value === 'string') this.addText(value);
    else if (typeof value === 'number') this.grow(Number.isFinite(value) ? `${value}`.length : 4);
    else if (typeof value === 'boolean') this.grow(value ? 4 : 5);
    else if (value === null) this.grow(4);
    else if (typeof value === 'object') this.addContainer(value, depth);
    else return false;
    return true;
  }

  private addText(text: string): void {
    this.grow(1);
    // A UTF-16 unit takes at least one byte, so text with more units than there is room can't fit.
    // Cutting it first avoids measuring all of a huge string.
    const room = Math.max(0, this.budget - this.bytes);
    this.grow(Buffer.byteLength(text.slice(0, room)));
    if (text.length > room) this.isCapped = true;
    else this.grow(1);
  }

  private addContainer(value: object, depth: number): void {
    // At depth 32 a container is not entered, even an empty one.
    if (depth >= MAX_JSON_APPROX_DEPTH || this.open.has(value)) {
      this.isCapped = true;
      return;
    }
    this.open.add(value);
    // The two brackets or braces.
    this.grow(2);
    if (Array.isArray(value)) this.addElements(value, depth);
    else this.addMembers(value, depth);
    // Without this, the second use of a shared value would be taken for a cycle.
    this.open.delete(value);
  }

  private addElements(list: readonly unknown[], depth: number): void {
    for (const [index, element] of list.entries()) {
      if (this.isCapped) return;
      // The comma before each element but the first.
      if (index > 0) this.grow(1);
      // In a list JSON writes `null` for what it can't express, because leaving it out would shift
      // the other elements.
      if (!this.add(element, depth + 1)) this.grow(4);
    }
  }

  private addMembers(record: object, depth: number): void {
    // A flag instead of the index: if the first member is left out, the next one still has no
    // comma before it.
    let isFirst = true;
    for (const [name, member] of Object.entries(record)) {
      if (this.isCapped) return;
      // JSON leaves these out.
      if (member === undefined || typeof member === 'function' || typeof member === 'symbol') {
        continue;
      }
      if (!isFirst) this.grow(1);
      isFirst = false;
      this.addText(name);
      // The colon.
      this.grow(1);
      if (!this.add(member, depth + 1)) this.grow(4);
    }
  }

  private grow(bytes: number): void {
    this.bytes += bytes;
    if (this.bytes > this.budget) this.isCapped = true;
  }
}

/**
 * Must be the sum of the prefix and suffix counts. With a smaller value the two slices could
 * overlap, and updates would be counted twice.
 */
const MAX_SUMMARIZED_UPDATES = 200;
const SUMMARIZED_UPDATE_PREFIX_COUNT = 100;
const SUMMARIZED_UPDATE_SUFFIX_COUNT = 100;
const MAX_CONTENT_DEPTH = 8;
const MAX_JSON_APPROX_DEPTH = 32;
const APPROXIMATE_BUDGET_BYTES = 1024 * 1024;
