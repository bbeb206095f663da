// Some records name the session they belong to. Their copies in a fork name the fork.
import { PROMPT_MARK } from '../../engine/conversation/promptIds.ts';
import { readMember } from '../../utils/json/members.ts';
import type { createBackupAdder } from '../fileHistory/addedBackups.ts';
import { deserializeSnapshots, serializeSnapshot } from '../fileHistory/snapshots.ts';
import type { ChatRecord } from '../records/chatRecord.ts';
import type { RecordSubtype } from '../records/recordKinds.ts';
import { readTelemetryPromptId } from '../resume/turnState.ts';

export interface ForkedIds {
  sourceSessionId: string;
  newSessionId: string;
}

type AddBackups = ReturnType<typeof createBackupAdder>;
/**
 * Payloads are read from records and have no proven shape, so a remapper takes unknown and does
 * its own checks.
 */
type Remapper = (payload: unknown, ids: ForkedIds, addBackups: AddBackups) => unknown;

/** Kinds that are not here name no session. */
const REMAPPERS: ReadonlyMap<string | undefined, Remapper> = new Map<RecordSubtype, Remapper>([
  ['file_history_snapshot', remapFileHistorySnapshotPayload],
  ['ui_telemetry', remapTelemetryPayload],
]);

export function remapSystemPayloadForFork(
  { type, subtype, systemPayload }: ChatRecord,
  ids: ForkedIds,
  addBackups: AddBackups,
): unknown {
  // A payload without a remapper is handed on as the same object, not as a copy, so changing the
  // result would change the source record too.
  const remap = type === 'system' ? REMAPPERS.get(subtype) : undefined;
  return remap ? remap(systemPayload, ids, addBackups) : systemPayload;
}

/** A damaged payload is kept as it is. */
function remapFileHistorySnapshotPayload(
  payload: unknown,
  ids: ForkedIds,
  addBackups: AddBackups,
): unknown {
  const snapshots = readMember(payload, 'snapshots');
  if (!Array.isArray(snapshots)) return payload;
  try {
    // The backups are added while the snapshots still carry the prompt ids of the source, and the
    // ids are replaced afterwards. Members of the payload other than snapshots are not carried
    // over.
    return {
      snapshots: addBackups(deserializeSnapshots(snapshots)).map(snapshot =>
        serializeSnapshot({
          ...snapshot,
          promptId: remapPromptId(snapshot.promptId, ids),
        }),
      ),
    };
  } catch {
    return payload;
  }
}

/** The files before a prompt are found by its id, which names the session. */
export function remapPromptId(promptId: string, ids: ForkedIds): string {
  return replaceStart(promptId, ids, PROMPT_MARK);
}

function remapTelemetryPayload(payload: unknown, ids: ForkedIds): unknown {
  const promptId = readTelemetryPromptId(payload);
  if (promptId === undefined) return payload;
  // Object() turns a missing value into an empty object, and the spreads make copies, so the
  // record of the source stays unchanged.
  const uiEvent = { ...Object(readMember(payload, 'uiEvent')) };
  return {
    ...Object(payload),
    uiEvent: { ...uiEvent, prompt_id: replaceStart(promptId, ids, '#') },
  };
}

/**
 * The mark behind the session id has to match too, so that an id that merely begins alike is left
 * alone. With s1 becoming s2 and the mark #, s1#4 turns into s2#4, while s10#4 stays. The slice
 * cuts off the session id alone, which keeps the mark.
 */
function replaceStart(
  promptId: string,
  { sourceSessionId, newSessionId }: ForkedIds,
  mark: string,
): string {
  return promptId.startsWith(`${sourceSessionId}${mark}`)
    ? `${newSessionId}${promptId.slice(sourceSessionId.length)}`
    : promptId;
}
