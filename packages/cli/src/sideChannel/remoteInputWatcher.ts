/*
 * Polls a file for appended lines of JSON and turns them into prompts and answers. Each change
 * adds one look to a promise chain. A look reads from the stored offset to the last complete line,
 * then moves the offset and stores a hash of everything before it; when that hash no longer fits,
 * the file was replaced and reading begins at zero. Prompts wait in a queue that is emptied in
 * order, while answers go to their handler at once. Nothing is read or submitted before
 * `startWatching`, and after `shutdown` no new look or prompt begins.
 */
import { createHash } from 'node:crypto';
import { type Stats, unwatchFile, watchFile } from 'node:fs';
import { type FileHandle, open, stat } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';

/** Gives false while the interface is busy: the prompt then waits. */
export type SubmitPrompt = (text: string) => unknown;
export type ConfirmationHandler = (requestId: string, allowed: boolean) => unknown;

/**
 * Takes prompts and answers from a file to which another program appends lines of JSON. What stands
 * in the file at the start is history.
 */
export class RemoteInputWatcher {
  private readonly filePath: string;
  private readonly pollIntervalMs: number;
  private submitFn: SubmitPrompt | undefined;
  private confirmationHandler: ConfirmationHandler | undefined;
  private active = false;
  private processing = false;
  private retryTimer: NodeJS.Timeout | undefined;
  private readonly queue: Array<{ text: string }> = [];
  /** The prefix that has been read, and how to tell that it is still the same. */
  private bytesRead = 0;
  private consumedPrefixHash: string | null = null;
  private reading = Promise.resolve();

  constructor(filePath: string, submitFn?: SubmitPrompt, pollIntervalMs = POLL_INTERVAL_MS) {
    this.filePath = filePath;
    this.submitFn = submitFn;
    this.pollIntervalMs = pollIntervalMs;
  }

  setSubmitHandler(submitFn: SubmitPrompt): void {
    this.submitFn = submitFn;
    // Prompts may have been queued before there was a handler.
    void this.processQueue();
  }

  setConfirmationHandler(handler: ConfirmationHandler): void {
    this.confirmationHandler = handler;
  }

  async startWatching(): Promise<void> {
    try {
      const { size } = await stat(this.filePath);
      this.consumedPrefixHash = await this.hashFilePrefix(size);
      this.bytesRead = size;
    } catch {
      // A missing file counts as empty, so everything written to it later is new.
      this.bytesRead = 0;
    }
    // Must be set before the first look, which returns at once while this is false.
    this.active = true;
    watchFile(this.filePath, { interval: this.pollIntervalMs }, this.onChange);
    log.debug(`RemoteInput: watching ${this.filePath}`);
    // For what was added while the beginning was looked at.
    this.readSoon();
  }

  shutdown(): void {
    this.active = false;
    clearTimeout(this.retryTimer);
    unwatchFile(this.filePath, this.onChange);
  }

  /** Tries again what the interface could not take; it may call this as soon as it is idle. */
  async processQueue(): Promise<void> {
    // Only one loop may run: `submit` is awaited, and a second loop would meanwhile send the same
    // first prompt again.
    if (this.processing || !this.submitFn) return;
    this.processing = true;
    clearTimeout(this.retryTimer);
    try {
      let command = this.queue[0];
      while (command && this.active && this.submitFn) {
        log.debug(`RemoteInput: submitting: ${command.text.slice(0, 50)}...`);
        if (!(await this.submit(this.submitFn, command.text))) break;
        // Removed only when it is done with, so a prompt that met a busy interface keeps its place
        // at the front.
        this.queue.shift();
        command = this.queue[0];
        if (command) await delay(BETWEEN_PROMPTS_MS);
      }
    } finally {
      this.processing = false;
    }
  }

  /** Says whether the prompt is done with. */
  private async submit(submitFn: SubmitPrompt, text: string): Promise<boolean> {
    try {
      // Only `false` means busy. A handler that returns nothing has taken the prompt.
      if ((await submitFn(text)) !== false) return true;
      log.debug('RemoteInput: TUI busy, will retry on idle');
      // `unref` keeps a waiting retry from holding the process open.
      this.retryTimer = setTimeout(() => void this.processQueue(), BUSY_RETRY_MS).unref();
      return false;
    } catch (error) {
      log.error('RemoteInput: submit failed:', error);
      // A prompt that throws counts as done, as it would otherwise block all those behind it.
      return true;
    }
  }

  /**
   * Kept in a field because `unwatchFile` needs the very function that `watchFile` was given.
   */
  private readonly onChange = (_now: Stats, _before: Stats) => this.readSoon();

  /** One look after the other: each begins where the last one ended. */
  private readSoon(): void {
    // The catch belongs to each link: one failed look must not stop the later ones.
    this.reading = this.reading
      .then(() => this.readNewRecords())
      .catch(error => log.warn('RemoteInput: failed to read new records:', error));
  }

  private async readNewRecords(): Promise<void> {
    if (!this.active) return;
    const { size } = await stat(this.filePath);
    // Example: 120 bytes are read and the file has 200, with its last line feed at 179. Then
    // `start` is 120 and `end` is 180, and the 20 bytes behind it wait for a later look. With a
    // changed prefix `start` would be 0.
    const start = (await this.hasConsumedPrefixChanged()) ? 0 : this.bytesRead;
    const end = await this.findLastCompleteRecordEnd(start, size);
    if (end === undefined) return;
    const text = await this.withFile(file => readRange(file, start, end));
    this.consumedPrefixHash = await this.hashFilePrefix(end);
    // Moved before the records are handled, so a handler that throws cannot make the same lines
    // come again.
    this.bytesRead = end;
    for (const line of text.split('\n')) if (line.trim()) this.takeRecord(line);
    void this.processQueue();
  }

  private takeRecord(line: string): void {
    const record = parseRecord(line);
    if (record?.type === 'submit') this.queue.push({ text: record.text });
    else if (record) this.confirmationHandler?.(record.requestId, record.allowed);
    else log.warn(`RemoteInput: a line is skipped: ${line.slice(0, 100)}`);
  }

  /** The position behind the last line feed, if there is one from `start` on. */
  async findLastCompleteRecordEnd(start: number, end: number): Promise<number | undefined> {
    if (end <= start) return undefined;
    try {
      return await this.withFile(async file => {
        let found: number | undefined;
        await readChunks(file, start, end, (chunk, position) => {
          const at = chunk.lastIndexOf(LINE_FEED);
          // A later chunk overwrites the find of an earlier one. A line feed at index 9 of the
          // chunk that begins at 65,536 gives 65,546, the first byte after it.
          if (at >= 0) found = position + at + 1;
        });
        return found;
      });
    } catch (error) {
      log.warn('RemoteInput: failed to scan complete records:', error);
      return undefined;
    }
  }

  async hasConsumedPrefixChanged(): Promise<boolean> {
    // An empty or new file has no hash, and without this check it would be taken for a replaced
    // one.
    if (this.bytesRead === 0) return false;
    if (this.consumedPrefixHash === null) {
      log.warn('RemoteInput: missing consumed prefix hash, resetting read offset');
      return true;
    }
    const hash = await this.hashFilePrefix(this.bytesRead);
    // This includes a file that has become shorter than the part already read.
    if (hash === null) {
      log.warn('RemoteInput: failed to hash consumed prefix, resetting read offset');
      return true;
    }
    return hash !== this.consumedPrefixHash;
  }

  /** Null when the file is shorter than that. */
  async hashFilePrefix(size: number): Promise<string | null> {
    if (size <= 0) return null;
    try {
      return await this.withFile(async file => {
        const hash = createHash('sha256');
        const end = await readChunks(file, 0, size, chunk => void hash.update(chunk));
        return end < size ? null : hash.digest('base64');
      });
    } catch (error) {
      log.warn('RemoteInput: failed to hash file prefix:', error);
      return null;
    }
  }

  private async withFile<Result>(use: (file: FileHandle) => Promise<Result>): Promise<Result> {
    // Opened by path for each use, so that a file put in the place of the old one is the one that
    // is read.
    const file = await open(this.filePath, 'r');
    try {
      return await use(file);
    } finally {
      await file.close();
    }
  }
}

type RemoteRecord =
  | { type: 'submit'; text: string }
  | { type: 'confirmation_response'; requestId: string; allowed: boolean };

function parseRecord(line: string): RemoteRecord | undefined {
  let value: unknown;
  try {
    value = JSON.parse(line);
  } catch {
    return undefined;
  }
  if (typeof value !== 'object' || value === null || !('type' in value)) return undefined;
  // A `submit` without a string as its text falls through to the next check, which rejects it
  // because of its type.
  if (value.type === 'submit' && 'text' in value && typeof value.text === 'string') {
    return { type: 'submit', text: value.text };
  }
  if (value.type !== 'confirmation_response' || !('request_id' in value)) return undefined;
  const { request_id: requestId } = value;
  if (typeof requestId !== 'string' || !('allowed' in value)) return undefined;
  return typeof value.allowed === 'boolean'
    ? { type: 'confirmation_response', requestId, allowed: value.allowed }
    : undefined;
}

async function readRange(file: FileHandle, start: number, end: number): Promise<string> {
  const chunks: Buffer[] = [];
  // The copy is needed because `readChunks` fills the same buffer again for the next chunk.
  await readChunks(file, start, end, chunk => void chunks.push(Buffer.from(chunk)));
  // Decoded only when joined, since a character of several bytes may lie across two chunks.
  return Buffer.concat(chunks).toString('utf8');
}

/** Gives the position up to which there was something to read. */
async function readChunks(
  file: FileHandle,
  start: number,
  end: number,
  take: (chunk: Buffer, position: number) => void,
): Promise<number> {
  const buffer = Buffer.allocUnsafe(CHUNK_BYTES);
  let position = start;
  while (position < end) {
    const length = Math.min(CHUNK_BYTES, end - position);
    const { bytesRead } = await file.read(buffer, 0, length, position);
    // The file ended early. The caller sees this from a returned position below `end`.
    if (bytesRead === 0) break;
    take(buffer.subarray(0, bytesRead), position);
    position += bytesRead;
  }
  return position;
}

const LINE_FEED = 10;
const CHUNK_BYTES = 65_536;
const POLL_INTERVAL_MS = 200;
const BUSY_RETRY_MS = 500;
const BETWEEN_PROMPTS_MS = 500;
const log = createDebugLogger('REMOTE_INPUT');
