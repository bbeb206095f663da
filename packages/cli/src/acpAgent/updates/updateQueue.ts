import { isDeepStrictEqual } from 'node:util';
import { observeAcpToolResultProjection } from '@tarn-code/core/sessions/updates/boundaryObservation';
import { SegmentCounter, transcriptSegmentLane } from '@tarn-code/core/sessions/updates/segments';
import type { SessionUpdate } from '@tarn-code/core/sessions/updates/sessionUpdate';
import { createDeferred, type Deferred } from '@tarn-code/core/utils/async/deferred';
import { readMember, readText } from '@tarn-code/core/utils/json/members';

interface Waiting {
  update: SessionUpdate;
  sent: Deferred<void>;
}

/**
 * Sends the updates of a session one after the other. While a slow client still reads, pieces of the
 * same text become one.
 */
export class UpdateQueue {
  private readonly sessionId: string;
  private readonly deliver: (update: SessionUpdate) => Promise<void>;
  private readonly segments = new SegmentCounter(`live-${Date.now().toString(36)}`);
  private readonly waiting: Waiting[] = [];
  private sending: Promise<void> | undefined;

  constructor(sessionId: string, deliver: (update: SessionUpdate) => Promise<void>) {
    this.sessionId = sessionId;
    this.deliver = deliver;
  }

  /** The user has spoken in between, of which the client is told nothing. */
  beginMessage(): void {
    this.segments.breakOff();
  }

  /** Completes when the update has been handed over, and fails when that does. */
  send(given: SessionUpdate): Promise<void> {
    const update = this.segments.mark(given);
    observeAcpToolResultProjection(given, update, this.sessionId);
    const last = this.waiting.at(-1);
    const joined = last && joinChunks(last.update, update);
    if (last && joined) {
      last.update = joined;
      return last.sent.promise;
    }
    const sent = createDeferred<void>();
    this.waiting.push({ update, sent });
    this.sending ??= this.sendAll();
    return sent.promise;
  }

  /** What ends a turn must not come before what was said in it. */
  async waitUntilSent(): Promise<void> {
    await this.sending;
  }

  private async sendAll(): Promise<void> {
    for (let next = this.waiting.shift(); next; next = this.waiting.shift()) {
      await this.deliver(next.update).then(next.sent.resolve, next.sent.reject);
    }
    this.sending = undefined;
  }
}

function joinChunks(first: SessionUpdate, second: SessionUpdate): SessionUpdate | undefined {
  if (transcriptSegmentLane(first) === undefined || !isDeepStrictEqual(first._meta, second._meta)) {
    return undefined;
  }
  if (first.sessionUpdate !== second.sessionUpdate || !('content' in first)) return undefined;
  const texts = [first, second].map(update => readText(readMember(update, 'content'), 'text'));
  const [before, after] = texts;
  if (before === undefined || after === undefined) return undefined;
  if (before.length + after.length > MAX_JOINED_LENGTH) return undefined;
  return { ...first, content: { type: 'text', text: before + after } } as SessionUpdate;
}

/** A message that is longer than the client takes ends the connection. */
const MAX_JOINED_LENGTH = 1024 * 1024;
