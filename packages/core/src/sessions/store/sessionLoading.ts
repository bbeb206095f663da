// Makes of the lines of a transcript what a session goes on from.
import { type JsonlRecord, parseLinesTolerant } from '../../utils/files/jsonl.ts';
import { SessionFileHistoryAccumulator } from '../fileHistory/snapshots.ts';
import type { TranscriptSink } from '../lock/transcriptProof.ts';
import type { ChatRecord, HistoryGap, ResumedSessionData } from '../records/chatRecord.ts';
import { mendRecordLinks } from '../replay/brokenLinks.ts';
import {
  aggregateTranscriptRecordFragments,
  prepareTranscriptRecords,
  prepareValidRecords,
} from '../replay/transcriptChain.ts';

/** Reads a transcript while its writer's lease is taken, which has to go through all of it anyway. */
export class TranscriptCollector implements TranscriptSink {
  private readonly path: string;
  private records: JsonlRecord[] = [];
  /** Of the line that goes on in the next piece. It may be many times as long as one. */
  private rest: Buffer[] = [];

  constructor(path: string) {
    this.path = path;
  }

  begin(): void {
    this.records = [];
    this.rest = [];
  }

  push(bytes: Uint8Array): void {
    const piece = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
    const last = piece.lastIndexOf(LINE_FEED);
    let start = 0;
    if (this.rest.length > 0 && last >= 0) {
      const end = piece.indexOf(LINE_FEED);
      this.endLine(piece.subarray(0, end));
      start = end + 1;
    }
    while (start <= last) {
      const end = findGroupEnd(piece, start);
      this.addLines(piece.toString('utf8', start, end));
      start = end + 1;
    }
    if (start < piece.length) this.rest.push(Buffer.from(piece.subarray(start)));
  }

  finish(): readonly JsonlRecord[] {
    this.endLine();
    return this.records;
  }

  private endLine(...last: Buffer[]): void {
    const line = Buffer.concat([...this.rest, ...last]).toString();
    this.rest = [];
    this.addLines(line);
  }

  private addLines(text: string): void {
    for (const record of parseLinesTolerant(text, this.path)) {
      shareTexts(record, this.records.at(-1));
      this.records.push(record);
    }
  }
}

/** Where the last line ends that fits into a group with the one at `start`. */
function findGroupEnd(piece: Buffer, start: number): number {
  const end = piece.lastIndexOf(LINE_FEED, start + GROUP_BYTES);
  return end >= start ? end : piece.indexOf(LINE_FEED, start);
}

/** Much larger texts are slower: they cost the garbage collector more than they save. */
const GROUP_BYTES = 32 * 1024;

/**
 * Most members are those of the record before. Each text kept once saves half of the memory, and the
 * time to move it about; equal texts that are one and the same are also compared at once.
 */
function shareTexts(record: JsonlRecord, previous: JsonlRecord | undefined): void {
  if (!previous) return;
  if (record['parentUuid'] === previous['uuid']) record['parentUuid'] = previous['uuid'];
  for (const name of REPEATED_MEMBERS) {
    const text = previous[name];
    if (text !== undefined && record[name] === text) record[name] = text;
  }
}

const REPEATED_MEMBERS = ['sessionId', 'cwd', 'version', 'gitBranch', 'promptId', 'model'] as const;

const LINE_FEED = 0x0a;

export interface HistoryOptions {
  leafUuid?: string;
  /** Tell where a parent is missing. */
  detectGaps?: boolean;
}

export function reconstructHistory(
  records: readonly unknown[],
  { leafUuid, detectGaps = false }: HistoryOptions = {},
): { messages: ChatRecord[]; gaps: HistoryGap[] } {
  const { records: messages, gaps } = prepareTranscriptRecords(records, leafUuid);
  return { messages, gaps: detectGaps ? gaps : [] };
}

/** Nothing when the transcript holds no conversation. */
export function createResumedSessionData(
  sessionId: string,
  records: readonly unknown[],
): ResumedSessionData | undefined {
  const { records: mended, isOneLine, gaps, misplacedCount } = mendRecordLinks(records);
  const messages = isOneLine
    ? mended.map(record => aggregateTranscriptRecordFragments([record]))
    : prepareValidRecords(mended).records;
  const [first] = messages;
  const last = messages.at(-1);
  if (!first || !last) return undefined;
  const fileHistory = new SessionFileHistoryAccumulator();
  for (const record of messages) fileHistory.add(record);
  return {
    conversation: { sessionId, startTime: first.timestamp, messages },
    lastCompletedUuid: last.uuid,
    fileHistorySnapshots: fileHistory.finish(),
    historyGaps: gaps.filter(gap => messages.some(({ uuid }) => uuid === gap.childUuid)),
    ...(misplacedCount > 0 && { misplacedCount }),
  };
}
