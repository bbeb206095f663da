/*
 * Finds out from a transcript what created a session and which session is its parent. The readers
 * go through the archive states in order, take a bounded number of lines from the beginning, and
 * accept them only if the first record belongs to the project. The source and the parent are then
 * taken from those records, and the end of the file is searched only when they name no source
 * type. Failures to read end in a warning or in the next state, so callers get undefined rather
 * than an error.
 */
import { getErrorMessage, hasErrorCode } from '../../utils/errors/errors.ts';
import { readLines, readLinesWithIntegrity } from '../../utils/files/jsonl.ts';
import { readText } from '../../utils/json/members.ts';
import type { RecordSubtype } from '../records/recordKinds.ts';
import { sessionBelongsToProject, toSessionHead } from './projectMembership.ts';
import { MAX_PROMPT_SCAN_LINES } from './sessionLabels.ts';
import { type ArchiveState, getSessionFilePath, type ProjectStore } from './sessionPaths.ts';
import { extractLastJsonStringFields, LITE_READ_BUFFER_BYTES } from './titleTail.ts';
import { findInLastLines, MAX_HEAD_BYTES } from './transcriptEnds.ts';

/** Who made a session, and for which other one. */
export interface CreationMetadata {
  sourceType?: string;
  sourceId?: string;
  /**
   * Comes from the beginning alone; the search at the end yields only the source.
   */
  parentSessionId?: string;
}

/** Nothing when the beginning of the transcript is damaged, so that no reader relies on half of it. */
export function readCreationMetadataIfReadable(
  store: ProjectStore,
  sessionId: string,
  state: ArchiveState,
): Promise<CreationMetadata | undefined> {
  return readCreationMetadataInternal(store, sessionId, [state], { requireCompleteLines: true });
}

/** From the first state in which the session has a transcript. */
export async function readCreationMetadataInternal(
  store: ProjectStore,
  sessionId: string,
  states: readonly ArchiveState[],
  { requireCompleteLines = false } = {},
): Promise<CreationMetadata | undefined> {
  for (const state of states) {
    const path = getSessionFilePath(store.storage, sessionId, state);
    try {
      const { records, complete } = await readBeginning(path, requireCompleteLines);
      const head = toSessionHead(records[0]);
      // A damaged beginning or a session of another project doesn't end the search: a later state
      // may still hold the right transcript.
      if (!complete || !head || !(await sessionBelongsToProject(store.storage, head))) continue;
      // This runs synchronously inside the try, so an error from reading the end is also caught
      // below.
      return extractCreationMetadataFromFile(path, records);
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT')) continue;
      store.warn(`readCreationMetadata: failed to read ${sessionId}: ${getErrorMessage(error)}`);
    }
  }
  return undefined;
}

async function readBeginning(
  path: string,
  requireCompleteLines: boolean,
): Promise<{ records: object[]; complete: boolean }> {
  const limit = { maxLength: MAX_HEAD_BYTES };
  if (requireCompleteLines) return readLinesWithIntegrity(path, MAX_PROMPT_SCAN_LINES, limit);
  // Here true means that completeness wasn't checked, which lets the caller go on with whatever
  // lines could be read.
  return { records: await readLines(path, MAX_PROMPT_SCAN_LINES, limit), complete: true };
}

/** Writers repeat the source at the end, where it is found when it came late. */
export function extractCreationMetadataFromFile(
  path: string,
  records: readonly unknown[],
  tailBuffer: Buffer = Buffer.allocUnsafe(LITE_READ_BUFFER_BYTES),
): CreationMetadata {
  const metadata = extractCreationMetadataFromRecords(records);
  if (metadata.sourceType !== undefined) return metadata;
  // What the end says wins over the beginning, while parentSessionId is kept because the end never
  // supplies it.
  return { ...metadata, ...readSessionSourceFromTail(path, tailBuffer) };
}

function extractCreationMetadataFromRecords(records: readonly unknown[]): CreationMetadata {
  const find = (subtype: RecordSubtype) => {
    // The first record of a subtype counts, even if later ones differ.
    const record = records.find(it => readText(it, 'subtype') === subtype);
    return record && Reflect.get(Object(record), 'systemPayload');
  };
  const source = find('session_source');
  return dropAbsent({
    sourceType: readText(source, 'sourceType'),
    sourceId: readText(source, 'sourceId'),
    parentSessionId: readText(find('parent_session'), 'parentSessionId'),
  });
}

function readSessionSourceFromTail(path: string, buffer: Buffer): CreationMetadata {
  const found = findInLastLines(path, buffer, '"subtype":"session_source"', line => {
    // Without a sourceType the line yields nothing, so a sourceId is never taken from the end on
    // its own.
    const { sourceType, sourceId } = extractLastJsonStringFields(line, 'sourceType', ['sourceId']);
    return sourceType === undefined ? undefined : dropAbsent({ sourceType, sourceId });
  });
  return found ?? {};
}

function dropAbsent(
  metadata: {
    /**
     * The keys stay optional and may also hold undefined, so callers can pass on what they read
     * without checking it.
     */
    [Name in keyof CreationMetadata]: CreationMetadata[Name] | undefined;
  },
): CreationMetadata {
  // Absent keys must really be missing: when two results are merged by spreading, { sourceId:
  // undefined } would erase an id already found.
  return Object.fromEntries(Object.entries(metadata).filter(([, value]) => value !== undefined));
}
