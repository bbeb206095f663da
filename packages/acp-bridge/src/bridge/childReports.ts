/** Figures that agents report about themselves. */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember } from '@tarn-code/core/utils/json/members';

const HEAP_COUNTS = [
  'peakOldGenerationBytes',
  'peakLiveSetBytes',
  'peakTotalHeapBytes',
  'majorGcCount',
  'majorGcMs',
] as const;

export type ChildHeapReport = Record<(typeof HEAP_COUNTS)[number], number> & {
  unclassifiedSpaceNames: readonly string[];
};

/** A report with anything wrong is dropped whole. */
export function readChildHeapReport(value: unknown): ChildHeapReport | undefined {
  // Byte sizes and counts pass the same check as durations: finite and not below zero. `complete`
  // is not taken here, because `hasAll` also narrows the type, which lets the spread below give a
  // full record without a cast.
  const { values } = readDurations(value, HEAP_COUNTS);
  const unclassifiedSpaceNames = readMember(value, 'unclassifiedSpaceNames');
  if (!hasAll(values, HEAP_COUNTS) || !isNameList(unclassifiedSpaceNames)) return undefined;
  // Built anew from known members, so extra ones in the agent's report go no further.
  return { ...values, unclassifiedSpaceNames };
}

/**
 * An empty list passes, and so do 16 names of 64 characters; a 17th name or a 65th character
 * rejects the list.
 */
function isNameList(value: unknown): value is readonly string[] {
  return (
    Array.isArray(value) &&
    value.length <= MAX_CHILD_HEAP_UNCLASSIFIED_NAMES &&
    value.every(name => typeof name === 'string' && name.length <= MAX_CHILD_HEAP_SPACE_NAME_LENGTH)
  );
}

/** `complete` tells whether each key had a value that can be used. */
export function readDurations<Key extends string>(
  source: unknown,
  keys: readonly Key[],
): { values: Partial<Record<Key, number>>; complete: boolean } {
  const values: Partial<Record<Key, number>> = {};
  // A source that is no record gives no values, and then `complete` is false even for an empty
  // list of keys.
  for (const key of isRecord(source) ? keys : []) {
    const duration = readMember(source, key);
    // Zero is usable. NaN, infinity, negative numbers and numbers written as text are not, and
    // their keys stay absent.
    const isUsable = typeof duration === 'number' && Number.isFinite(duration) && duration >= 0;
    if (isUsable) values[key] = duration;
  }
  return { values, complete: isRecord(source) && hasAll(values, keys) };
}

function hasAll<Key extends string>(
  values: Partial<Record<Key, number>>,
  keys: readonly Key[],
): values is Record<Key, number> {
  return keys.every(key => values[key] !== undefined);
}

/** Gives `firstTokenMs` of the group "phase" the name `tarn-code.daemon.phase.first_token_ms`. */
export function addDurationAttributes(
  attributes: Record<string, unknown>,
  group: string,
  values: Readonly<Record<string, number>>,
): void {
  for (const [key, value] of Object.entries(values)) {
    // What is left over says nothing to those who read it outside.
    if (group === 'phase' && key === 'unattributedMs') continue;
    // Each capital gets an underscore and is lowered, so `queueWaitMs` becomes `queue_wait_ms`.
    const name = key.replace(/[A-Z]/g, letter => `_${letter.toLowerCase()}`);
    attributes[`${ATTRIBUTE_PREFIX}.${group}.${name}`] = value;
  }
}

const ATTRIBUTE_PREFIX = 'tarn-code.daemon';
const MAX_CHILD_HEAP_UNCLASSIFIED_NAMES = 16;
const MAX_CHILD_HEAP_SPACE_NAME_LENGTH = 64;
