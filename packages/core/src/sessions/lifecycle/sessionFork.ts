// A fork begins with a copy of another session's conversation and goes its own way. It needs nothing
// of the other one afterwards.
import { randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { copyFile, mkdir, open, readdir, rm, stat, utimes } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { installExclusively } from '../../utils/files/fileLock.ts';
import { read } from '../../utils/files/jsonl.ts';
import { readMember, readText } from '../../utils/json/members.ts';
import { createArtifactRemapper } from '../artifactRecords/forkRemap.ts';
import { createBackupAdder } from '../fileHistory/addedBackups.ts';
import { getBackupFolder } from '../fileHistory/backups.ts';
import { computeUniqueBranchTitle } from '../recording/sessionTitle.ts';
import type { ChatRecord } from '../records/chatRecord.ts';
import {
  isTranscriptConversationRecord,
  type RecordPayloads,
  type RecordSubtype,
  type TitleSource,
} from '../records/recordKinds.ts';
import { prepareTranscriptRecords, validateTranscriptRecord } from '../replay/transcriptChain.ts';
import {
  findCompletedTurn,
  parseBranchCheckpointPayload,
  toBranchStep,
} from '../resume/branchPoints.ts';
import { SessionIdCaseConflictError } from '../store/sessionErrors.ts';
import {
  findSessionTitlesByPrefix,
  normalizeName,
  readSessionDisplayNameFromFile,
} from '../store/sessionLabels.ts';
import { getSessionLocation } from '../store/sessionLocation.ts';
import {
  getAttachmentFolder,
  getSessionFilePath,
  type ProjectStore,
} from '../store/sessionPaths.ts';
import { normalizeDerivedBranchTitle } from '../store/sessionRename.ts';
import { collectReferencedFileHistoryBackupNames, validatedBackupPath } from './backupPaths.ts';
import { type ForkedIds, remapPromptId, remapSystemPayloadForFork } from './forkPayloads.ts';

export interface ForkOptions {
  newSessionId?: string;
  /** Left out: the name of the other session with a number. */
  name?: string;
  /** The answer that ended a turn, or the checkpoint after it. Left out: all that is complete. */
  atRecordId?: string;
  /** Who makes the fork, and for what. */
  sourceType?: string;
  sourceId?: string;
  /** Of a session that runs in this process: its recorder's write barrier. */
  readExclusively?: <Result>(read: () => Promise<Result>) => Promise<Result>;
}

export interface ForkedSession {
  sessionId: string;
  filePath: string;
  title?: string;
}

export class SessionForkError extends Error {
  override name = 'SessionForkError';
}

export async function forkSession(
  store: ProjectStore,
  sourceSessionId: string,
  options: ForkOptions = {},
): Promise<ForkedSession> {
  const { newSessionId = randomUUID(), readExclusively = it => it() } = options;
  const location = await getSessionLocation(store, sourceSessionId);
  if (location === 'conflict') {
    throw new SessionIdCaseConflictError(sourceSessionId, { candidateSessionId: sourceSessionId });
  }
  if (!location) throw new SessionForkError(`There is no saved session ${sourceSessionId}.`);
  const sourcePath = getSessionFilePath(store.storage, sourceSessionId, location);
  const lines = await readExclusively(() => read(sourcePath, { throwOnNonEnoentError: true }));

  const chain = selectRecords(lines, options.atRecordId);
  const ids = { sourceSessionId, newSessionId };
  const cwd = store.storage.getProjectRoot();
  const records = copyRecords(chain.filter(isKept), chain, ids, cwd);
  const title = await chooseTitle(store, sourcePath, options.name);
  const add = createRecordAdder(records, newSessionId);
  if (title) add('custom_title', { customTitle: title.text, titleSource: title.source });
  const { sourceType = 'branch', sourceId = sourceSessionId } = options;
  add('session_source', { sourceType, sourceId });
  add('parent_session', { parentSessionId: sourceSessionId });
  // The history may still speak of a goal, and two sessions must not pursue one.
  if (lines.some(tellsOfGoal)) {
    add('goal_state', { v: 2, cause: 'clear', snapshot: { v: 2, goal: null, activity: 'idle' } });
  }

  records.push(...copyArtifactRecords(lines, chain, ids, cwd));

  const filePath = getSessionFilePath(store.storage, newSessionId);
  // Whatever fails from here on takes away what lies under the new id.
  if (await getSessionLocation(store, newSessionId)) throw createIdInUseError();
  try {
    await copyBackups(records, ids);
    await copyAttachments(store, records, ids);
    await writeTranscript(filePath, records);
  } catch (error) {
    for (const folder of [
      getBackupFolder(newSessionId),
      getAttachmentFolder(store.storage, newSessionId),
    ]) {
      await rm(folder, { recursive: true, force: true });
    }
    throw error;
  }
  return { sessionId: newSessionId, filePath, ...(title && { title: title.text }) };
}

/** The conversation up to the end of a turn. */
function selectRecords(lines: readonly unknown[], atRecordId: string | undefined): ChatRecord[] {
  const { records: chain } = prepareTranscriptRecords(lines);
  if (atRecordId === undefined) return dropUnfinishedTurn(chain);
  const end = chain.findIndex(({ uuid }) => uuid === atRecordId);
  const record = chain[end];
  const checkpoint =
    record?.subtype === 'branch_checkpoint'
      ? parseBranchCheckpointPayload(record.systemPayload)
      : undefined;
  const selected = chain.slice(0, end + 1);
  const ended = findCompletedTurn(selected.map(toBranchStep), null)?.assistantRecordUuid;
  if (ended !== undefined && ended === (checkpoint?.assistantRecordUuid ?? atRecordId)) {
    return selected;
  }
  throw new SessionForkError(`The record ${atRecordId} doesn't end a turn of the session.`);
}

function dropUnfinishedTurn(chain: readonly ChatRecord[]): ChatRecord[] {
  const ended = findCompletedTurn(chain.map(toBranchStep), null)?.assistantRecordUuid;
  const lastEnd = chain.findLastIndex(record => record.uuid === ended || isCancelNote(record));
  if (lastEnd === -1) {
    throw new SessionForkError('The session has no completed turn that could be taken over.');
  }
  const rest = chain.slice(lastEnd + 1);
  const next = rest.find(record => !belongsToEarlierTurn(record));
  return next ? chain.slice(0, chain.indexOf(next)) : [...chain];
}

function isCancelNote({ subtype, systemPayload }: ChatRecord): boolean {
  return subtype === 'turn_result' && readMember(systemPayload, 'state') === 'cancelled';
}

/** What was noted after a turn, the commands that the user ran himself, and calls that Escape has ended. */
function belongsToEarlierTurn({ type, subtype }: ChatRecord): boolean {
  return type === 'system' || type === 'tool_result' || subtype === 'notification';
}

/** Who made the session, how it is called and what it works for is different in the fork. */
function isKept({ subtype }: ChatRecord): boolean {
  return !OWN_KINDS.has(subtype ?? '');
}

const OWN_KINDS: ReadonlySet<string> = new Set<RecordSubtype>([
  'custom_title',
  'session_source',
  'parent_session',
  'goal_state',
]);

/** One line of records, each of which says where it comes from. */
function copyRecords(
  kept: readonly ChatRecord[],
  chain: readonly ChatRecord[],
  ids: ForkedIds,
  cwd: string,
): ChatRecord[] {
  const predecessors = findRetainedPredecessors(chain);
  const addBackups = createBackupAdder(ids.sourceSessionId);
  let parentUuid: string | null = null;
  return kept.map(record => {
    const copy: ChatRecord = {
      ...record,
      parentUuid,
      sessionId: ids.newSessionId,
      cwd,
      ...(record.promptId && { promptId: remapPromptId(record.promptId, ids) }),
      systemPayload: remapSystemPayloadForFork(record, ids, addBackups),
      forkedFrom: { sessionId: ids.sourceSessionId, messageUuid: record.uuid },
    };
    const checkpoint =
      record.subtype === 'branch_checkpoint'
        ? parseBranchCheckpointPayload(copy.systemPayload)
        : undefined;
    if (checkpoint) {
      const start = checkpoint.startExclusiveRecordUuid;
      copy.systemPayload = {
        ...checkpoint,
        startExclusiveRecordUuid: start === null ? null : (predecessors.get(start) ?? null),
      };
    }
    parentUuid = record.uuid;
    return copy;
  });
}

/** They stand beside the conversation: those that were written within its part come along. */
function copyArtifactRecords(
  lines: readonly unknown[],
  chain: readonly ChatRecord[],
  ids: ForkedIds,
  cwd: string,
): ChatRecord[] {
  const predecessors = findRetainedPredecessors(chain);
  const remap = createArtifactRemapper(ids.sourceSessionId, ids.newSessionId);
  return lines
    .filter(validateTranscriptRecord)
    .filter(
      record =>
        !isTranscriptConversationRecord(record) &&
        (record.parentUuid === null || predecessors.has(record.parentUuid)),
    )
    .map(record => ({
      ...record,
      sessionId: ids.newSessionId,
      cwd,
      parentUuid: predecessors.get(record.parentUuid ?? '') ?? null,
      systemPayload: remap(record.systemPayload),
      forkedFrom: { sessionId: ids.sourceSessionId, messageUuid: record.uuid },
    }));
}

/** For each record itself if it is kept, else the nearest one before it that is. */
function findRetainedPredecessors(chain: readonly ChatRecord[]): Map<string, string | null> {
  const found = new Map<string, string | null>();
  let last: string | null = null;
  for (const record of chain) {
    if (isKept(record)) last = record.uuid;
    found.set(record.uuid, last);
  }
  return found;
}

function createRecordAdder(records: ChatRecord[], sessionId: string) {
  return <Subtype extends RecordSubtype>(
    subtype: Subtype,
    systemPayload: RecordPayloads[Subtype],
  ): void => {
    const last = records.at(-1);
    if (!last) throw new SessionForkError('The session holds no conversation.');
    const { cwd, version, gitBranch } = last;
    records.push({
      uuid: randomUUID(),
      parentUuid: last.uuid,
      sessionId,
      timestamp: new Date().toISOString(),
      type: 'system',
      provenance: subtype === 'goal_state' ? 'goal_control' : 'system',
      cwd,
      version,
      ...(gitBranch && { gitBranch }),
      subtype,
      systemPayload,
    });
  };
}

async function chooseTitle(
  store: ProjectStore,
  sourcePath: string,
  wanted: string | undefined,
): Promise<{ text: string; source: TitleSource } | undefined> {
  const titles = {
    findSessionTitlesByPrefix: (prefix: string) => findSessionTitlesByPrefix(store, prefix),
  };
  const name = wanted?.trim();
  if (!name) {
    const sourceName = await readSessionDisplayNameFromFile(store, sourcePath);
    if (!sourceName) return undefined;
    const base = normalizeDerivedBranchTitle(sourceName);
    return { text: await computeUniqueBranchTitle(base, titles), source: 'auto' };
  }
  const taken = await titles.findSessionTitlesByPrefix(name);
  const isTaken = taken.some(title => normalizeName(title) === normalizeName(name));
  const text = isTaken ? await computeUniqueBranchTitle(name, titles) : name;
  return { text, source: 'manual' };
}

/** Goals are also recovered from what their command has printed. */
function tellsOfGoal(record: unknown): boolean {
  const subtype = readText(record, 'subtype');
  if (subtype === 'goal_state') return true;
  const payload = readMember(record, 'systemPayload');
  const items = subtype === 'slash_command' ? readMember(payload, 'outputHistoryItems') : undefined;
  return Array.isArray(items) && items.some(item => readText(item, 'type') === 'goal_status');
}

/** Without them the fork could not rewind files once the other session is deleted. */
async function copyBackups(records: readonly ChatRecord[], ids: ForkedIds): Promise<void> {
  const names = collectReferencedFileHistoryBackupNames(records);
  if (names.size === 0) return;
  const from = getBackupFolder(ids.sourceSessionId);
  const to = getBackupFolder(ids.newSessionId);
  await mkdir(to, { recursive: true, mode: 0o700 });
  for (const name of names) {
    const source = validatedBackupPath(from, name);
    const copy = validatedBackupPath(to, name);
    try {
      const { atime, mtime } = await stat(source);
      await copyFile(source, copy, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
      // A file that is older than its backup counts as unchanged.
      await utimes(copy, atime, mtime);
    } catch (error) {
      // The other session can't bring that file back either.
      if (!hasErrorCode(error, 'ENOENT')) throw error;
    }
  }
}

/** What clients have sent into the conversation is shown in the fork as well. */
async function copyAttachments(
  store: ProjectStore,
  records: readonly ChatRecord[],
  ids: ForkedIds,
): Promise<void> {
  const from = getAttachmentFolder(store.storage, ids.sourceSessionId);
  const to = getAttachmentFolder(store.storage, ids.newSessionId);
  const files = await readdir(from, { withFileTypes: true }).catch(error => {
    if (hasErrorCode(error, 'ENOENT')) return [];
    throw error;
  });
  if (files.length > 0) await mkdir(to, { recursive: true, mode: 0o700 });
  for (const file of files.filter(it => it.isFile())) {
    try {
      await copyFile(join(from, file.name), join(to, file.name), constants.COPYFILE_FICLONE);
    } catch (error) {
      // A client has taken it back meanwhile.
      if (!hasErrorCode(error, 'ENOENT')) throw error;
    }
  }
  // The model was told where they lie.
  for (const record of records) {
    if (!readMember(record.systemPayload, 'attachmentReferences') || !record.message) continue;
    const parts = record.message.parts?.map(part =>
      part.text?.includes(from) ? { ...part, text: part.text.replaceAll(from, () => to) } : part,
    );
    record.message = { ...record.message, ...(parts && { parts }) };
  }
}

/** No other process sees a part of it, and no other session is ever replaced. */
async function writeTranscript(path: string, records: readonly ChatRecord[]): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  const temporary = `${path}.${process.pid}.tmp`;
  const file = await open(temporary, 'wx', 0o600);
  try {
    try {
      for (const piece of toPieces(records)) await file.writeFile(piece);
      await file.sync();
    } finally {
      await file.close();
    }
    if (!(await installExclusively(temporary, path))) throw createIdInUseError();
  } finally {
    await rm(temporary, { force: true });
  }
}

function createIdInUseError(): SessionForkError {
  return new SessionForkError('There is a session with the id of the fork already.');
}

/** Not line by line: a long session has tens of thousands of them. */
function* toPieces(records: readonly ChatRecord[]): Generator<string> {
  let piece = '';
  for (const record of records) {
    piece += `${JSON.stringify(record)}\n`;
    if (piece.length < PIECE_LENGTH) continue;
    yield piece;
    piece = '';
  }
  yield piece;
}

const PIECE_LENGTH = 1024 * 1024;
