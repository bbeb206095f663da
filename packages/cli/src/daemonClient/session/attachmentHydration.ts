/*
 * Replaces references to attachments in events and messages with the content of the files, which a
 * function from the constructor reads. Events and messages are searched for their content, and
 * each reference in it is looked up in a cache before a read is started. The cache holds promises,
 * so blocks that name the same attachment share one read, even while it is running. Content
 * without a reference comes back as the same object, and the callers compare identities to see
 * whether they need a copy. A failed read becomes a line of text instead of an error.
 */
import {
  isSessionAttachmentReference,
  type SessionAttachmentReference,
} from '@tarn-code/acp-bridge/attachments/attachmentReferences';
import { type DaemonEventEnvelope, SESSION_EVENTS } from '@tarn-code/acp-bridge/events/eventTypes';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { DaemonHttpError } from '../daemonClientErrors.ts';
import type { SessionAttachment } from '../routes/sessionRoutes.ts';

export { isSessionAttachmentReference };

/** Puts the files themselves in the place of references, so that a caller can show them. */
export class AttachmentHydration {
  /**
   * A `Map` keeps the order of insertion, which serves here as the order of use, oldest first.
   * `size` is what the reference states, not the length of what was loaded.
   */
  private readonly attachmentCache = new Map<string, { size: number; content: Promise<object> }>();
  /**
   * The sum of `size` over all entries of the cache. Whatever adds or removes an entry must change
   * both together.
   */
  private attachmentCacheBytes = 0;
  private readonly read: (attachmentId: string) => Promise<SessionAttachment>;
  /**
   * Counts places taken, from 0 to `MAX_READS`. A place that is handed to a waiting read stays
   * counted.
   */
  private activeReads = 0;
  private readonly waitingReads: (() => void)[] = [];

  constructor(read: (attachmentId: string) => Promise<SessionAttachment>) {
    this.read = read;
  }

  /** Whether there may be something to do for `hydrateEvent`. */
  concerns({ type, data }: DaemonEventEnvelope): boolean {
    // The items aren't searched here, so this may be true for an event without any reference.
    if (type === SESSION_EVENTS.midTurnMessageInjected) return true;
    if (type !== SESSION_EVENTS.update) return false;
    const content = readMember(readMember(data, 'update') ?? data, 'content');
    const blocks = Array.isArray(content) ? content : [content];
    return blocks.some(isSessionAttachmentReference);
  }

  /** The very same event when it holds no reference. */
  async hydrateEvent(event: DaemonEventEnvelope): Promise<DaemonEventEnvelope> {
    const { type, data } = event;
    if (!isRecord(data)) return event;
    if (type === SESSION_EVENTS.midTurnMessageInjected && Array.isArray(data['items'])) {
      const items = await Promise.all(data['items'].map(item => this.hydrateMessage(item)));
      return { ...event, data: { ...data, items } };
    }
    if (type !== SESSION_EVENTS.update) return event;
    const { update } = data;
    // The content lies either in `data.update` or directly in `data`. `concerns` looks in the same
    // two places, and the copy below goes back to where it was found.
    const holder = isRecord(update) ? update : data;
    const content = await this.hydrateContent(holder['content']);
    if (content === holder['content']) return event;
    const hydrated = { ...holder, content };
    return { ...event, data: holder === data ? hydrated : { ...data, update: hydrated } };
  }

  async hydrateMessage<Message>(message: Message): Promise<Message> {
    if (!isRecord(message) || !Array.isArray(message['content'])) return message;
    const content = await this.hydrateContent(message['content']);
    return content === message['content'] ? message : { ...message, content };
  }

  /**
   * Also called for an id that isn't cached; then 0 is subtracted and nothing changes. The size
   * must be read before the entry is deleted.
   */
  forget(attachmentId: string): void {
    this.attachmentCacheBytes -= this.attachmentCache.get(attachmentId)?.size ?? 0;
    this.attachmentCache.delete(attachmentId);
  }

  private async hydrateContent(content: unknown): Promise<unknown> {
    if (!Array.isArray(content)) return this.hydrateBlock(content);
    if (!content.some(isSessionAttachmentReference)) return content;
    return Promise.all(content.map(block => this.hydrateBlock(block)));
  }

  private hydrateBlock(block: unknown): unknown {
    if (!isSessionAttachmentReference(block)) return block;
    const { attachmentId, size } = block;
    const known = this.attachmentCache.get(attachmentId);
    if (known) {
      // The last one in the order is the one that was used last.
      this.attachmentCache.delete(attachmentId);
      this.attachmentCache.set(attachmentId, known);
      return known.content;
    }
    // The read fails at the earliest after an `await`, so the entry is in the cache by the time
    // `readBlock` forgets it.
    const content = this.readBlock(block);
    this.attachmentCache.set(attachmentId, { size, content });
    this.attachmentCacheBytes += size;
    // With 12 MiB each, a third file makes 36 MiB, and dropping the oldest brings it to 24. A file
    // above the limit drops even itself, but its caller still gets the content.
    for (const oldest of this.attachmentCache.keys()) {
      if (this.attachmentCacheBytes <= MAX_CACHE_BYTES) break;
      this.forget(oldest);
    }
    return content;
  }

  /** A picture that is missing must not keep a conversation from opening. */
  private async readBlock(block: SessionAttachmentReference): Promise<object> {
    const { type, attachmentId } = block;
    try {
      const { data, mimeType } = await this.readInTurn(attachmentId);
      if (type === 'image') return { type, data, mimeType };
      const uri = readText(block, 'uri') ?? `attachment:${attachmentId}`;
      return { type, resource: { uri, mimeType, blob: data } };
    } catch (error) {
      // Otherwise the failure would stay in the cache, and later events would show it without
      // another try.
      this.forget(attachmentId);
      const name = readText(block, 'name');
      const title = name === undefined ? '' : ` "${name}"`;
      const isGone = error instanceof DaemonHttpError && error.status === 404;
      const reason = isGone ? 'is no longer available' : "can't be read at the moment";
      return { type: 'text', text: `[The attachment${title} ${reason}]` };
    }
  }

  private async readInTurn(attachmentId: string): Promise<SessionAttachment> {
    // Who had to wait doesn't raise the count after waking, because the finished read has left its
    // own place counted.
    if (this.activeReads >= MAX_READS) {
      await new Promise<void>(resolve => this.waitingReads.push(resolve));
    } else this.activeReads++;
    try {
      return await this.read(attachmentId);
    } finally {
      // The next one takes over the place.
      const next = this.waitingReads.shift();
      if (next) next();
      else this.activeReads--;
    }
  }
}

/**
 * Counted in the sizes that the references state.
 */
const MAX_CACHE_BYTES = 32 * 1024 * 1024;
const MAX_READS = 4;
