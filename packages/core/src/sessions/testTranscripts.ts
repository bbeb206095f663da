// Transcripts for tests, in the form in which the recorder writes them.
import { randomUUID } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Content, Part } from '../engine/content/contentTypes.ts';
import type { ChatRecord, RecordType } from './records/chatRecord.ts';
import { type ArchiveState, getSessionFilePath, type ProjectStore } from './store/sessionPaths.ts';

/**
 * Keeps the records in memory and touches the disk only in write. The methods that add records
 * return this, so a test can chain a whole conversation.
 */
export class TestTranscript {
  readonly sessionId: string;
  readonly records: ChatRecord[] = [];
  private readonly cwd: string;

  constructor(cwd: string, sessionId: string = randomUUID()) {
    this.cwd = cwd;
    this.sessionId = sessionId;
  }

  /**
   * Each record names the one before it as its parent, so the order of the calls makes the chain;
   * the first has null. Timestamps start at a fixed instant and rise by one second per record, so
   * the third lies two seconds after the first. As fields come last, a test can override anything
   * here, even uuid, and the next record then links to that.
   */
  add(type: RecordType, fields: Partial<ChatRecord>): this {
    this.records.push({
      uuid: randomUUID(),
      parentUuid: this.records.at(-1)?.uuid ?? null,
      sessionId: this.sessionId,
      timestamp: new Date(Date.UTC(2026, 0, 1) + this.records.length * 1000).toISOString(),
      type,
      cwd: this.cwd,
      version: '1',
      ...fields,
    });
    return this;
  }

  say(...parts: Part[]): this {
    return this.add('user', { message: toContent('user', parts) });
  }

  answer(...parts: Part[]): this {
    return this.add('assistant', { message: toContent('model', parts) });
  }

  /** A call and its result. */
  useTool(id: string, output = 'done'): this {
    // The call and its result are two records, tied together by the same id.
    this.answer({ functionCall: { id, name: 'read_file', args: {} } });
    return this.add('tool_result', {
      message: toContent('user', [
        { functionResponse: { id, name: 'read_file', response: { output } } },
      ]),
    });
  }

  note(subtype: string, systemPayload: object): this {
    return this.add('system', { subtype, systemPayload });
  }

  turn(prompt: string, answer: string): this {
    return this.say({ text: prompt }).answer({ text: answer });
  }

  write(store: Pick<ProjectStore, 'storage'>, state: ArchiveState = 'active'): string {
    const path = getSessionFilePath(store.storage, this.sessionId, state);
    // The folder comes first, since writing a file creates none.
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, this.toText());
    return path;
  }

  /**
   * Each record ends with a line feed, the last one too. Without records the text is empty.
   */
  toText(): string {
    return this.records.map(record => `${JSON.stringify(record)}\n`).join('');
  }
}

function toContent(role: Content['role'], parts: Part[]): Content {
  return { role, parts };
}
