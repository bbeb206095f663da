import { open } from 'node:fs/promises';
import {
  getStreamPath,
  parseStreamLine,
  type StreamedWords,
} from '@tarn-code/core/agents/records/agentStream';
import type { ChatRecord } from '@tarn-code/core/sessions/records/chatRecord';
import { DefaultTranscriptReplayMachine } from '@tarn-code/core/sessions/replay/replayMachine';
import { toClientUpdate } from '@tarn-code/core/sessions/replay/replayPage';
import {
  createToolPresentation,
  type ReplayPresentation,
} from '@tarn-code/core/sessions/replay/replayPresentation';
import { validateTranscriptRecord } from '@tarn-code/core/sessions/replay/transcriptChain';
import { SegmentCounter } from '@tarn-code/core/sessions/updates/segments';
import type { SessionUpdate } from '@tarn-code/core/sessions/updates/sessionUpdate';
import { createTranscriptMessageUpdate } from '@tarn-code/core/sessions/updates/updateBuilders';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { parseLineTolerant } from '@tarn-code/core/utils/files/jsonl';
import { readText } from '@tarn-code/core/utils/json/members';
import { RecordedTools } from '../recordedTools.ts';

/**
 * Reads what a subagent does, as the updates of a conversation of its own. Its words come from the stream
 * first; of the record in which they come again, only what is new is told.
 */
export class SubagentTranscriptReader {
  private readonly sessionId: string;
  private readonly path: string;
  private readonly transcript: GrowingFile;
  private readonly stream: GrowingFile;
  private readonly segments = new SegmentCounter('agent');
  private readonly tools = new RecordedTools();
  private readonly presentation: ReplayPresentation;
  private machine: DefaultTranscriptReplayMachine;
  private readonly seen = new Set<string | null>();
  private lastRecordId: string | null = null;
  private waiting: StreamedWords[] = [];
  /** What was told of the answer that is being written. */
  private told = '';

  constructor(sessionId: string, path: string) {
    this.sessionId = sessionId;
    this.path = path;
    this.transcript = new GrowingFile(path);
    this.stream = new GrowingFile(getStreamPath(path));
    this.presentation = createToolPresentation({
      sessionId,
      sendUpdate: async () => {},
      config: this.tools,
    });
    this.machine = new DefaultTranscriptReplayMachine({ presentation: this.presentation });
  }

  /** All that has come since the last time. */
  async readNew(): Promise<SessionUpdate[]> {
    // In this order: what the stream says may stand in a record by now, but never the other way round.
    const words = (await this.stream.readLines()).map(parseStreamLine);
    this.waiting.push(...words.filter(piece => piece !== undefined && 'after' in piece));
    const lines = await this.transcript.readLines();
    const parsed: unknown[] = lines.flatMap(line => parseLineTolerant(line, this.path));
    const records = parsed.filter(validateTranscriptRecord);
    await this.tools.loadFor(records);
    const updates = records.flatMap(record => [...this.projectRecord(record)]);
    return [...updates, ...this.takeWords()];
  }

  /** Nothing more will come of the calls that are open. */
  finish(): SessionUpdate[] {
    const updates = [...this.machine.finalize()].map(emission =>
      this.segments.mark(toClientUpdate(this.sessionId, emission)),
    );
    // The agent may be sent on.
    this.machine = new DefaultTranscriptReplayMachine({
      initialState: this.machine.snapshot(),
      presentation: this.presentation,
    });
    return updates;
  }

  private *projectRecord(record: ChatRecord): Generator<SessionUpdate> {
    for (const emission of this.machine.projectRecord(record)) {
      const { update } = emission;
      const isAnswer = update.sessionUpdate === 'agent_message_chunk';
      const text = isAnswer ? readText(update.content, 'text') : undefined;
      if (!text || !this.told) {
        yield this.segments.mark(toClientUpdate(this.sessionId, emission));
        continue;
      }
      const length = countCommonStart(text, this.told);
      this.told = this.told.slice(length);
      // It goes on with the words that were told before.
      if (length < text.length) yield this.createWords(text.slice(length));
    }
    this.seen.add(this.lastRecordId);
    this.lastRecordId = record.uuid;
    this.told = '';
  }

  private takeWords(): SessionUpdate[] {
    const current = this.waiting.filter(({ after }) => after === this.lastRecordId);
    // The others stand behind a record that has not been read yet.
    this.waiting = this.waiting.filter(
      ({ after }) => after !== this.lastRecordId && !this.seen.has(after),
    );
    const text = current.map(piece => piece.text).join('');
    if (!text) return [];
    this.told += text;
    return [this.createWords(text)];
  }

  private createWords(text: string): SessionUpdate {
    return this.segments.mark(createTranscriptMessageUpdate({ role: 'assistant', text }));
  }
}

function countCommonStart(text: string, told: string): number {
  if (text.startsWith(told)) return told.length;
  let length = 0;
  while (length < text.length && text[length] === told[length]) length++;
  return length;
}

/** Gives whole lines, each of them once. */
class GrowingFile {
  private readonly path: string;
  private position = 0;
  private rest = Buffer.alloc(0);

  constructor(path: string) {
    this.path = path;
  }

  async readLines(): Promise<string[]> {
    const bytes = Buffer.concat([this.rest, await this.readNewBytes()]);
    const end = bytes.lastIndexOf(LINE_FEED) + 1;
    this.rest = bytes.subarray(end);
    return bytes.toString('utf8', 0, end).split('\n').filter(Boolean);
  }

  private async readNewBytes(): Promise<Buffer> {
    try {
      const file = await open(this.path, 'r');
      try {
        const { size } = await file.stat();
        // The file of an earlier run is gone, and this is another one.
        if (size < this.position) {
          this.position = 0;
          this.rest = Buffer.alloc(0);
        }
        const { buffer, bytesRead } = await file.read({
          buffer: Buffer.allocUnsafe(size - this.position),
          position: this.position,
        });
        this.position += bytesRead;
        return buffer.subarray(0, bytesRead);
      } finally {
        await file.close();
      }
    } catch (error) {
      if (!hasErrorCode(error, 'ENOENT')) throw error;
      this.position = 0;
      this.rest = Buffer.alloc(0);
      return Buffer.alloc(0);
    }
  }
}

const LINE_FEED = 0x0a;
