import { truncateCodePoints } from '@tarn-code/core/utils/text/formatters';
import { type ChannelConfig, findGroupConfig } from '../config/channelConfig.ts';
import type { ChannelEnvelope } from '../inbound/envelope.ts';
import { sanitizeQuotedText, sanitizeSenderName } from '../text/guards.ts';

interface GroupHistoryEntry {
  senderId: string;
  senderName: string;
  text: string;
  messageId: string | undefined;
}

/** What a group has said among itself since the agent was asked last. */
export class GroupHistory {
  private readonly entries = new Map<string, GroupHistoryEntry[]>();
  private readonly config: Pick<ChannelConfig, 'groups' | 'groupHistoryLimit'>;

  constructor(config: Pick<ChannelConfig, 'groups' | 'groupHistoryLimit'>) {
    this.config = config;
  }

  record(envelope: ChannelEnvelope): void {
    const limit = this.getLimit(envelope);
    const { senderId, senderName = senderId, text, messageId, syntheticText } = envelope;
    if (limit === 0 || !text.trim() || syntheticText) return;
    const key = makeKey(envelope);
    const entry = {
      senderId: truncateCodePoints(senderId, FIELD_LIMIT),
      senderName: truncateCodePoints(senderName, FIELD_LIMIT),
      text: truncateCodePoints(text, GROUP_HISTORY_ENTRY_TEXT_LIMIT),
      messageId,
    };
    this.entries.set(key, [...(this.entries.get(key) ?? []), entry].slice(-limit));
  }

  /** Puts them before a prompt, once. Only those count who may talk to the agent. */
  prepend(
    prompt: string,
    envelope: ChannelEnvelope,
    isAllowed: (senderId: string) => boolean,
  ): string {
    const key = makeKey(envelope);
    const entries = this.entries.get(key) ?? [];
    this.entries.delete(key);
    const lines = entries
      .filter(({ senderId, messageId }) => {
        const isItself = messageId !== undefined && messageId === envelope.messageId;
        return !isItself && isAllowed(senderId);
      })
      .map(({ senderName, text }) => {
        const quoted = sanitizeQuotedText(text, GROUP_HISTORY_ENTRY_TEXT_LIMIT);
        return `- [${sanitizeSenderName(senderName)}] ${quoted}`;
      });
    if (lines.length === 0) return prompt;
    return [CONTEXT_MARKER, ...lines, '', CURRENT_MESSAGE_MARKER, prompt].join('\n');
  }

  clear(envelope: ChannelEnvelope): void {
    this.entries.delete(makeKey(envelope));
  }

  private getLimit({ isGroup, chatId }: ChannelEnvelope): number {
    if (!isGroup) return 0;
    const ofGroup = findGroupConfig(this.config, chatId)?.groupHistoryLimit;
    const others = findGroupConfig(this.config, '*')?.groupHistoryLimit;
    const limit = ofGroup ?? others ?? this.config.groupHistoryLimit ?? 0;
    return Number.isFinite(limit) && limit > 0 ? Math.floor(limit) : 0;
  }
}

function makeKey({ chatId, threadId }: ChannelEnvelope): string {
  return JSON.stringify([chatId, threadId]);
}

const CONTEXT_MARKER = '[Earlier messages in this group, for context only]';
const CURRENT_MESSAGE_MARKER = '[Current message]';
const GROUP_HISTORY_ENTRY_TEXT_LIMIT = 500;
const FIELD_LIMIT = 128;
