import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import type { SkivState } from './channelCursor.ts';
import { SkivCommandError } from './client/commandProcess.ts';
import {
  formatSkivDateTime,
  readImMessage,
  type SkivImEventType,
  type SkivImMessage,
  type SkivImSource,
} from './client/imEvents.ts';
import { findConversationList, findScalar } from './client/jsonSearch.ts';
import type { SkivClient } from './client/skivClient.ts';

type HistoryKind = 'direct' | 'at';

interface HistoryPollingOptions {
  client: Pick<SkivClient, 'listImMessages'>;
  state: SkivState;
  onMessage: (source: SkivImSource, message: SkivImMessage) => Promise<void>;
}

/** Finds the messages that the event processes have missed: while the service was off, and late ones. */
export class HistoryPolling {
  private readonly options: HistoryPollingOptions;
  private readonly pulledBack = new Set<HistoryKind>();

  constructor(options: HistoryPollingOptions) {
    this.options = options;
  }

  /** The next round reads from this time on. */
  pullBack(kind: HistoryKind, time: number): void {
    const place = this.options.state.cursor[kind];
    place.watermark = Math.min(place.watermark ?? time, time);
    delete place.checkpoint;
    this.pulledBack.add(kind);
  }

  async poll(kind: HistoryKind, signal: AbortSignal): Promise<void> {
    const { client, state, onMessage } = this.options;
    const place = state.cursor[kind];
    this.pulledBack.delete(kind);
    const now = Date.now();
    const watermark = Math.max(place.watermark ?? state.cursor.since, now - LONGEST_GAP_MS);
    const { startTime, endTime, ...rest } = place.checkpoint ?? {
      startTime: Math.min(watermark, now),
      endTime: now,
    };
    const [from, to] = [startTime, endTime].map(formatSkivDateTime);
    let cursor = 'cursor' in rest ? rest.cursor : undefined;
    while (true) {
      const request = { type: kind, startTime: from ?? '', endTime: to ?? '', cursor };
      const response = await client.listImMessages(request, signal).catch(error => {
        // The page may be too old to be asked for. The next round begins with the first one.
        if (error instanceof SkivCommandError && error.outcome === 'refused')
          delete place.checkpoint;
        throw error;
      });
      for (const message of readHistoryPage(response, EVENT_TYPES[kind])) {
        await onMessage({ kind }, message);
        signal.throwIfAborted();
      }
      const next = findNextPage(response);
      if (this.pulledBack.has(kind)) return;
      if (next === undefined || next === cursor) break;
      cursor = next;
      place.checkpoint = { startTime, endTime, cursor };
      state.save();
    }
    delete place.checkpoint;
    // Saved with the next message: a quiet minute writes nothing.
    place.watermark = Math.max(startTime, endTime - OVERLAP_MS);
  }
}

/** The oldest first. */
function readHistoryPage(response: unknown, type: SkivImEventType): SkivImMessage[] {
  const list = findConversationList(response);
  if (!list) throw new Error('SKIV history response did not contain a conversationMessagesList.');
  return list
    .flatMap(entry => {
      const inner = isRecord(entry) ? (entry['messages'] ?? entry['messageList']) : undefined;
      const messages = Array.isArray(inner) ? inner : [entry];
      return messages.flatMap(
        message => readImMessage(message, type, { around: entry, structured: true }) ?? [],
      );
    })
    .sort((a, b) => (a.eventTime ?? 0) - (b.eventTime ?? 0));
}

function findNextPage(response: unknown): string | undefined {
  if (findScalar(response, ['hasMore', 'has_more']) !== true) return undefined;
  const cursor = findScalar(response, ['nextCursor', 'next_cursor', 'cursor']);
  return cursor === undefined || cursor === '' ? undefined : String(cursor);
}

const EVENT_TYPES = {
  direct: 'user_im_message_receive_o2o_all',
  at: 'user_im_message_receive_at',
} as const;
/** Messages arrive late and out of order. The keys of those that were handled keep doubles away. */
const OVERLAP_MS = 5 * 60_000;
/** Nobody waits for an answer that long. */
const LONGEST_GAP_MS = 24 * 60 * 60_000;
