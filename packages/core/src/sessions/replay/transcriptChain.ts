// A transcript is a tree: a rewound session leaves its old branches in the file. Every reader works
// on one way through it, from a leaf back to the root.
import { readMember } from '../../utils/json/members.ts';
import type { ChatRecord, HistoryGap } from '../records/chatRecord.ts';
import { isTranscriptConversationRecord, PROVENANCES } from '../records/recordKinds.ts';

export interface ChainWalk {
  /** From root to leaf. */
  uuids: string[];
  /** One at most: nothing leads further back than a missing parent. */
  gaps: HistoryGap[];
  /** A record that is its own ancestor. */
  cycleUuid?: string;
}

export interface PreparedTranscript extends Omit<ChainWalk, 'uuids'> {
  /** From root to leaf, each record whole. */
  records: ChatRecord[];
}

/** The conversation that ends at the given record, or at the newest one. */
export function prepareTranscriptRecords(
  records: readonly unknown[],
  leafUuid?: string,
): PreparedTranscript {
  return prepareValidRecords(records.filter(validateTranscriptRecord), leafUuid);
}

/** The same for records that are known to be some. Sessions may have 100,000. */
export function prepareValidRecords(
  valid: readonly ChatRecord[],
  leafUuid?: string,
): PreparedTranscript {
  if (leafUuid === undefined) {
    const conversation = valid.filter(isTranscriptConversationRecord);
    if (isOneLine(conversation)) {
      return {
        records: conversation.map(it => aggregateTranscriptRecordFragments([it])),
        gaps: [],
      };
    }
  }
  const firsts = new Map<string, ChatRecord>();
  /** Of the few records that were written in several lines. */
  const fragments = new Map<string, ChatRecord[]>();
  for (const record of valid) {
    if (!isTranscriptConversationRecord(record)) continue;
    const first = firsts.get(record.uuid);
    if (!first) firsts.set(record.uuid, record);
    else if (fragments.get(record.uuid)?.push(record) === undefined) {
      fragments.set(record.uuid, [first, record]);
    }
  }
  const leaf = selectTranscriptLeaf(valid, leafUuid);
  if (leaf === undefined) return { records: [], gaps: [] };
  const { uuids, ...walk } = walkTranscriptUuidChain(leaf, uuid => firsts.get(uuid));
  return {
    records: uuids.flatMap(uuid => {
      const first = firsts.get(uuid);
      return first ? aggregateTranscriptRecordFragments(fragments.get(uuid) ?? [first]) : [];
    }),
    ...walk,
  };
}

/** Nearly all sessions are: then there is nothing to look up, however long they are. */
export function isOneLine(
  records: ReadonlyArray<Pick<ChatRecord, 'uuid' | 'parentUuid'>>,
): boolean {
  const isChained = records.every(({ parentUuid }, index) => {
    const previous = records[index - 1];
    return previous ? parentUuid === previous.uuid : !parentUuid;
  });
  // One record may have been written in several lines.
  return isChained && new Set(records.map(({ uuid }) => uuid)).size === records.length;
}

/** A requested leaf is taken or nothing is: another one would show another conversation. */
export function selectTranscriptLeaf(
  records: ReadonlyArray<Pick<ChatRecord, 'uuid' | 'subtype'>>,
  leafUuid?: string,
): string | undefined {
  return records.findLast(
    record =>
      isTranscriptConversationRecord(record) &&
      (leafUuid === undefined || record.uuid === leafUuid),
  )?.uuid;
}

export function walkTranscriptUuidChain(
  leafUuid: string,
  find: (uuid: string) => { parentUuid?: string | null } | undefined,
): ChainWalk {
  const visited = new Set<string>();
  const gaps: HistoryGap[] = [];
  const finish = (cycleUuid?: string): ChainWalk => ({
    uuids: [...visited].reverse(),
    gaps,
    ...(cycleUuid !== undefined && { cycleUuid }),
  });
  let uuid = leafUuid;
  let record = find(uuid);
  while (record) {
    if (visited.has(uuid)) return finish(uuid);
    visited.add(uuid);
    const parentUuid = record.parentUuid;
    if (!parentUuid) break;
    record = find(parentUuid);
    if (!record) gaps.push({ childUuid: uuid, missingParentUuid: parentUuid });
    uuid = parentUuid;
  }
  return finish();
}

/** Joins the lines that one record was written in. */
export function aggregateTranscriptRecordFragments(fragments: readonly ChatRecord[]): ChatRecord {
  const [first, ...rest] = fragments;
  if (!first) throw new Error('Cannot aggregate empty transcript record array');
  if (rest.length === 0 && (!first.message || first.message.parts)) return first;
  const merged: ChatRecord = { ...first };
  if (first.message) merged.message = copyMessage(first.message);
  for (const fragment of rest) {
    if (fragment.message) {
      const { role, parts = [] } = merged.message ?? fragment.message;
      const added = fragment.message.parts ?? [];
      merged.message = { role, parts: merged.message ? [...parts, ...added] : [...added] };
    }
    merged.usageMetadata = fragment.usageMetadata ?? merged.usageMetadata;
    merged.toolCallResult ??= fragment.toolCallResult;
    merged.model ??= fragment.model;
    if (!merged.timestamp || fragment.timestamp > merged.timestamp) {
      merged.timestamp = fragment.timestamp;
    }
  }
  return merged;
}

/** Whether a line of a file can be worked with as a record. */
export function validateTranscriptRecord(value: unknown): value is ChatRecord {
  const uuid = readMember(value, 'uuid');
  const parentUuid = readMember(value, 'parentUuid') ?? null;
  const message = readMember(value, 'message');
  return (
    typeof uuid === 'string' &&
    uuid !== '' &&
    (parentUuid === null || typeof parentUuid === 'string') &&
    typeof readMember(value, 'sessionId') === 'string' &&
    typeof readMember(value, 'timestamp') === 'string' &&
    Object.hasOwn(PROVENANCES, String(readMember(value, 'type'))) &&
    (message === undefined || isContent(message))
  );
}

function isContent(message: unknown): boolean {
  const role = readMember(message, 'role');
  const parts = readMember(message, 'parts') ?? [];
  return (role === 'user' || role === 'model') && Array.isArray(parts) && parts.every(isPart);
}

/** Front ends and requests count on the texts of a message being texts. */
function isPart(part: unknown): boolean {
  if (typeof part !== 'object' || part === null) return false;
  if (!isTextOrMissing(readMember(part, 'text'))) return false;
  return TEXTS_OF_PARTS.every(([member, name]) => {
    const value = readMember(part, member);
    return value === undefined || isTextOrMissing(readMember(value, name));
  });
}

const TEXTS_OF_PARTS = [
  ...([
    ['functionCall', 'id'],
    ['functionCall', 'name'],
  ] as const),
  ...([
    ['functionResponse', 'id'],
    ['functionResponse', 'name'],
  ] as const),
  ...([
    ['inlineData', 'mimeType'],
    ['inlineData', 'data'],
  ] as const),
];

function isTextOrMissing(value: unknown): boolean {
  return value === undefined || typeof value === 'string';
}

function copyMessage({ role, parts }: NonNullable<ChatRecord['message']>) {
  return { role, parts: [...(parts ?? [])] };
}
