// Makes of the lines of a transcript what a session goes on from.
import { StringDecoder } from 'node:string_decoder';
import { type JsonlRecord, parseLineTolerant } from '../../utils/files/jsonl.ts';
import { SessionFileHistoryAccumulator } from '../fileHistory/snapshots.ts';
import type { TranscriptSink } from '../lock/transcriptProof.ts';
import type { ChatRecord, HistoryGap, ResumedSessionData } from '../records/chatRecord.ts';
import { mendRecordLinks } from '../replay/brokenLinks.ts';
import { prepareTranscriptRecords } from '../replay/transcriptChain.ts';

/** Reads a transcript while its writer's lease is taken, which has to go through all of it anyway. */
export class TranscriptCollector implements TranscriptSink {
  private readonly path: string;
  private records: JsonlRecord[] = [];
  private decoder = new StringDecoder('utf8');
  private rest: string[] = [];

  constructor(path: string) {
    this.path = path;
  }

  begin(): void {
    this.records = [];
    this.decoder = new StringDecoder('utf8');
    this.rest = [];
  }

  push(bytes: Uint8Array): void {
    const pieces = this.decoder.write(bytes).split('\n');
    const last = pieces.pop() ?? '';
    for (const piece of pieces) {
      this.rest.push(piece);
      this.endLine();
    }
    // Joined only when the line is whole: it may be many times as long as a piece.
    this.rest.push(last);
  }

  finish(): readonly JsonlRecord[] {
    this.rest.push(this.decoder.end());
    this.endLine();
    return this.records;
  }

  private endLine(): void {
    const line = this.rest.join('').trim();
    this.rest = [];
    if (!line) return;
    for (const record of parseLineTolerant(line, this.path)) this.records.push(record);
  }
}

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
  const { records: mended, gaps, misplacedCount } = mendRecordLinks(records);
  const { messages } = reconstructHistory(mended);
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
