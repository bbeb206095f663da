// Each record names the one before it. Where that can't be right, a session would come back without
// what it holds, so there the order in which the records were written counts.
import type { ChatRecord, HistoryGap } from '../records/chatRecord.ts';
import { isTranscriptConversationRecord } from '../records/recordKinds.ts';
import { isOneLine, validateTranscriptRecord } from './transcriptChain.ts';

export interface MendedRecords {
  records: ChatRecord[];
  /** Where a record is missing, and with it perhaps more. */
  gaps: HistoryGap[];
  /** Each follows the one before it in the file: then there is nothing to look up. */
  isOneLine: boolean;
  /** How many records have their place only because of where they stand in the file. */
  misplacedCount: number;
}

export function mendRecordLinks(lines: readonly unknown[]): MendedRecords {
  const valid = lines.filter(validateTranscriptRecord);
  const conversation = valid.filter(isTranscriptConversationRecord);
  if (isOneLine(conversation)) {
    return { records: conversation, isOneLine: true, gaps: [], misplacedCount: 0 };
  }
  const { parents, ...found } = mendLinks(conversation);
  const records = valid.map(record => {
    const parentUuid = parents.get(record.uuid);
    const isRight = parentUuid === undefined || parentUuid === (record.parentUuid ?? null);
    return isRight ? record : { ...record, parentUuid };
  });
  return { records, isOneLine: false, ...found };
}

export type RecordLink = Pick<ChatRecord, 'uuid' | 'parentUuid' | 'type'>;

export interface MendedLinks extends Omit<MendedRecords, 'records' | 'isOneLine'> {
  /** By the id of each record. */
  parents: ReadonlyMap<string, string | null>;
}

/** Wants the records in the order in which they were written. */
export function mendLinks(links: readonly RecordLink[]): MendedLinks {
  const isInOrder = !hasImpossibleBranch(links);
  const parents = new Map<string, string | null>();
  const missing = new Set<string>();
  const gaps: HistoryGap[] = [];
  let misplacedCount = 0;
  let previous: string | null = null;
  for (const { uuid, parentUuid } of links) {
    // One record may have been written in several lines.
    if (parents.has(uuid)) continue;
    const named = parentUuid || null;
    const isFound = named === null || parents.has(named);
    const parent = isFound && isInOrder ? named : previous;
    if (named !== null && !isFound && !missing.has(named)) {
      missing.add(named);
      gaps.push({ childUuid: uuid, missingParentUuid: named });
    } else if (parent !== named) misplacedCount++;
    parents.set(uuid, parent);
    previous = uuid;
  }
  return { parents, gaps, misplacedCount };
}

/**
 * A conversation branches only where the user has gone back, and there a prompt follows. An answer or
 * a result beside another message means that nothing is known of the order.
 */
function hasImpossibleBranch(records: readonly RecordLink[]): boolean {
  if (isOneLine(records)) return false;
  const known = new Set<string>();
  const answered = new Set<string | null>();
  return records.some(({ uuid, parentUuid, type }) => {
    if (known.has(uuid) || type === 'system') return false;
    known.add(uuid);
    const parent = parentUuid ?? null;
    if (type !== 'user' && answered.has(parent)) return true;
    answered.add(parent);
    return false;
  });
}
