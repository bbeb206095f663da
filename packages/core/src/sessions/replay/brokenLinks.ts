// Each record names the one before it. Where that can't be right, a session would come back without
// what it holds, so there the order in which the records were written counts.
import type { ChatRecord, HistoryGap } from '../records/chatRecord.ts';
import { isTranscriptConversationRecord } from '../records/recordKinds.ts';
import { validateTranscriptRecord } from './transcriptChain.ts';

export interface MendedRecords {
  records: ChatRecord[];
  /** Where a record is missing, and with it perhaps more. */
  gaps: HistoryGap[];
  /** How many records have their place only because of where they stand in the file. */
  misplacedCount: number;
}

export function mendRecordLinks(lines: readonly unknown[]): MendedRecords {
  const valid = lines.filter(validateTranscriptRecord);
  const isInOrder = !hasImpossibleBranch(valid);
  const known = new Set<string>();
  const missing = new Set<string>();
  const gaps: HistoryGap[] = [];
  let misplacedCount = 0;
  let previous: string | null = null;
  const records = valid.map(record => {
    // One record may have been written in several lines.
    if (!isTranscriptConversationRecord(record) || known.has(record.uuid)) return record;
    const { uuid, parentUuid: named } = record;
    const isFound = !named || known.has(named);
    const parentUuid = isFound && isInOrder ? named : previous;
    if (named && !isFound && !missing.has(named)) {
      missing.add(named);
      gaps.push({ childUuid: uuid, missingParentUuid: named });
    } else if ((parentUuid ?? null) !== (named ?? null)) misplacedCount++;
    known.add(uuid);
    previous = uuid;
    return parentUuid === named ? record : { ...record, parentUuid };
  });
  return { records, gaps, misplacedCount };
}

/**
 * A conversation branches only where the user has gone back, and there a prompt follows. An answer or
 * a result beside another message means that nothing is known of the order.
 */
function hasImpossibleBranch(records: readonly ChatRecord[]): boolean {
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
