/**
 * What an agent says at this moment, before it stands in its transcript. The file is there only while the
 * agent works, and each line of it is a piece of JSON.
 */
import { appendFile, rm } from 'node:fs/promises';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { parseJson } from '../../utils/json/parseJson.ts';

/** Words of the model, which come again in the record that stands behind `after`. */
export interface StreamedWords {
  after: string | null;
  text: string;
}

/** For people alone: calls, and what tools print. */
export interface StreamedNote {
  note: string;
}

export function getStreamPath(transcriptPath: string): string {
  return `${transcriptPath}.stream`;
}

export function parseStreamLine(line: string): StreamedWords | StreamedNote | undefined {
  const value = parseJson(line);
  if (!isRecord(value)) return undefined;
  const { after, text, note } = value;
  if (typeof note === 'string') return { note };
  const isPlace = after === null || typeof after === 'string';
  return isPlace && typeof text === 'string' ? { after, text } : undefined;
}

/** All of it as a text. The last line may be cut. */
export function readStreamText(lines: string): string {
  return lines
    .split('\n')
    .map(line => {
      const piece = parseStreamLine(line);
      if (!piece) return '';
      return 'note' in piece ? piece.note : piece.text;
    })
    .join('');
}

/** Text comes in pieces of a few letters, which are written together. */
export class AgentStream {
  private readonly path: string;
  private pending: Array<StreamedWords | StreamedNote> = [];
  private output = '';
  private timer: NodeJS.Timeout | undefined;
  private last: Promise<unknown> = Promise.resolve();

  constructor(transcriptPath: string) {
    this.path = getStreamPath(transcriptPath);
  }

  pushWords(text: string, after: string | null): void {
    const last = this.pending.at(-1);
    if (last && 'after' in last && last.after === after) last.text += text;
    else this.push({ after, text });
  }

  pushNote(note: string): void {
    this.push({ note });
  }

  /** A tool gives all of its output each time. */
  pushOutput(output: string): void {
    const isMore = output.startsWith(this.output);
    this.push({ note: isMore ? output.slice(this.output.length) : `\n${output}` });
    this.output = output;
  }

  async close(): Promise<void> {
    clearTimeout(this.timer);
    await this.last;
    await rm(this.path, { force: true }).catch(error =>
      logger.warn(`Failed to remove streaming transcript ${this.path}:`, error),
    );
  }

  private push(piece: StreamedWords | StreamedNote): void {
    this.pending.push(piece);
    this.timer ??= setTimeout(() => this.flush(), FLUSH_MS).unref();
  }

  private flush(): void {
    this.timer = undefined;
    const lines = this.pending.map(piece => `${JSON.stringify(piece)}\n`).join('');
    this.pending = [];
    this.last = this.last
      .then(() => appendFile(this.path, lines, { mode: 0o600 }))
      .catch(error => logger.debug(`Nothing can be written into ${this.path}:`, error));
  }
}

const FLUSH_MS = 500;
const logger = createDebugLogger('AGENT_RECORDS');
