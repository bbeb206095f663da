/** Rebuilds from a transcript what the model knows of the conversation. */
import type { Content, Part } from '../../engine/content/contentTypes.ts';
import { isSystemReminderContent } from '../../engine/content/systemReminderTags.ts';
import { stripThoughtsFromContent } from '../../engine/content/tokenEstimates.ts';
import type { UsageMetadata } from '../../engine/contentGenerator/contentGenerator.ts';
import { readMember } from '../../utils/json/members.ts';

/** The members of a transcript record that resuming reads. */
export interface ResumedRecord {
  type?: string;
  subtype?: string;
  message?: Content;
  usageMetadata?: UsageMetadata;
  systemPayload?: unknown;
}

/** Takes the records of the active chain in their order. */
export class SessionApiHistoryAccumulator {
  private readonly stripThoughts: boolean;
  private history: Content[] = [];

  constructor({ stripThoughtsFromHistory = false } = {}) {
    this.stripThoughts = stripThoughtsFromHistory;
  }

  add({ type, subtype, message, systemPayload }: ResumedRecord): void {
    if (type === 'system') {
      const compressed = subtype === 'chat_compression' && readCompressedHistory(systemPayload);
      if (compressed) this.history = compressed.map(copyContent);
      if (subtype === 'reminders') this.addReminders(systemPayload);
      return;
    }
    // A live voice conversation goes on beside this one.
    if (!message || subtype === 'realtime_message') return;
    const copy = copyContent(message);
    const last = this.history.at(-1);
    if (subtype === 'mid_turn_user_message' && last?.role === 'user') {
      last.parts = [...(last.parts ?? []), ...(copy.parts ?? [])];
    } else this.history.push(copy);
  }

  /** Before the message that they were sent with, but behind what was said until then. */
  private addReminders(payload: unknown): void {
    const texts = readMember(payload, 'texts');
    if (!Array.isArray(texts)) return;
    const entries = texts.flatMap((text): Content[] =>
      typeof text === 'string' ? [{ role: 'user', parts: [{ text }] }] : [],
    );
    const place = this.history.findLastIndex(
      entry => entry.role !== 'user' || isSystemReminderContent(entry),
    );
    this.history.splice(place + 1, 0, ...entries);
  }

  /** Entries so far. */
  get length(): number {
    return this.history.length;
  }

  finish(): Content[] {
    if (!this.stripThoughts) return this.history;
    return this.history.flatMap(content => stripThoughtsFromContent(content) ?? []);
  }
}

function readCompressedHistory(payload: unknown): Content[] | undefined {
  const isRecord = typeof payload === 'object' && payload !== null;
  const history = isRecord && 'compressedHistory' in payload && payload.compressedHistory;
  return Array.isArray(history) ? history : undefined;
}

/** Deep enough that later changes to the history never reach the records. */
function copyContent({ role, parts }: Content): Content {
  return { role, parts: (parts ?? []).map(copyPart) };
}

function copyPart(part: Part): Part {
  const { functionCall, functionResponse } = part;
  return {
    ...part,
    ...(functionCall && {
      functionCall: {
        ...functionCall,
        ...(functionCall.args && { args: { ...functionCall.args } }),
      },
    }),
    ...(functionResponse && { functionResponse: { ...functionResponse } }),
  };
}
