/*
 * Collects recent messages of group chats and hands them to the agent as context in front of a
 * later prompt. `record` adds a message, `prepend` takes the collected ones out and quotes them,
 * and `clear` throws them away. The map in memory is loaded from the file at first need and
 * answers the reads after that. Changes go through `change`, which alters the map first and then
 * tells the file.
 */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { truncateCodePoints } from '@tarn-code/core/utils/text/formatters';
import { type ChannelConfig, findGroupConfig } from '../config/channelConfig.ts';
import type { ChannelEnvelope } from '../inbound/envelope.ts';
import { sanitizeQuotedText, sanitizeSenderName } from '../text/guards.ts';
import { type GroupHistoryEntry, GroupHistoryFile } from './groupHistoryFile.ts';

type GroupSettings = Pick<ChannelConfig, 'groups' | 'groupHistoryLimit' | 'sessionScope'>;

/** What a group has said among itself since the agent was asked last. */
export class GroupHistory {
  private readonly config: GroupSettings;
  private readonly file: GroupHistoryFile;
  private readonly log: (text: string) => void;
  /**
   * Undefined until the first `load`. The lists in it are replaced and not changed in place, so
   * one that `drain` has handed out stays whole.
   */
  private entries: Map<string, GroupHistoryEntry[]> | undefined;

  constructor(config: GroupSettings, path: string, log: (text: string) => void) {
    this.config = config;
    this.file = new GroupHistoryFile(path);
    this.log = log;
  }

  record(envelope: ChannelEnvelope, isAllowed: () => boolean): void {
    const limit = this.getLimit(envelope);
    const { senderId, senderName, text, messageId, syntheticText } = envelope;
    // The limit has to be checked first: with 0, `slice(-limit)` below would keep the whole list.
    // `isAllowed` stands last, so it is asked only about messages that would otherwise be kept.
    if (limit === 0 || !text.trim() || syntheticText || !isAllowed()) return;
    const key = makeKey(envelope);
    const entry: GroupHistoryEntry = {
      senderId: truncateCodePoints(senderId, FIELD_LIMIT),
      ...(senderName && { senderName: truncateCodePoints(senderName, FIELD_LIMIT) }),
      text: truncateCodePoints(text, GROUP_HISTORY_ENTRY_TEXT_LIMIT),
      ...(messageId && { messageId: truncateCodePoints(messageId, FIELD_LIMIT) }),
      timestamp: Date.now(),
    };
    this.change('record', entries => {
      // With a limit of 3 and a, b, c stored, d makes it b, c, d.
      entries.set(key, [...(entries.get(key) ?? []), entry].slice(-limit));
      return { type: 'message', key, limit, entry };
    });
  }

  /** Puts them before a prompt, once. Only those count who may talk to the agent. */
  prepend(
    prompt: string,
    envelope: ChannelEnvelope,
    isAllowed: (senderId: string) => boolean,
  ): string {
    if (this.getLimit(envelope) === 0) return prompt;
    // Draining comes before filtering, so messages of senders who aren't allowed are dropped as
    // well and don't turn up at a later prompt.
    const lines = this.drain(makeKey(envelope))
      .filter(({ senderId, messageId }) => {
        // The prompt may have been recorded too, and mustn't be quoted as its own context.
        // Messages without an id can't be matched and count as different.
        const isItself = messageId !== undefined && messageId === envelope.messageId;
        return !isItself && isAllowed(senderId);
      })
      .map(({ senderId, senderName, text }) => {
        const quoted = sanitizeQuotedText(text, GROUP_HISTORY_ENTRY_TEXT_LIMIT);
        return `- [${sanitizeSenderName(senderName ?? senderId)}] ${quoted}`;
      });
    if (lines.length === 0) return prompt;
    return [CONTEXT_MARKER, ...lines, '', CURRENT_MESSAGE_MARKER, prompt].join('\n');
  }

  /** Where all share one conversation, all that was said belongs to it. */
  clear(envelope: ChannelEnvelope): void {
    const isSingle = this.config.sessionScope === 'single';
    const keys = isSingle ? [...this.load().keys()] : [makeKey(envelope)];
    for (const key of keys) this.drain(key);
  }

  private drain(key: string): GroupHistoryEntry[] {
    const found = this.load().get(key) ?? [];
    // A chat with nothing stored writes no clear record, so its prompts don't lengthen the file.
    if (found.length > 0) {
      this.change('drain', entries => {
        entries.delete(key);
        return { type: 'clear', key };
      });
    }
    return found;
  }

  /** The message goes on, whatever becomes of the file. */
  private change(
    what: string,
    run: (entries: Map<string, GroupHistoryEntry[]>) => Parameters<GroupHistoryFile['add']>[0],
  ): void {
    const entries = this.load();
    // The map changes before the file does, because `add` may write out the whole map instead of
    // the one record. When writing fails, the change still holds in memory.
    const record = run(entries);
    try {
      this.file.add(record, entries);
    } catch (error) {
      this.log(`failed to ${what} group history: ${getErrorMessage(error)}`);
    }
  }

  private load(): Map<string, GroupHistoryEntry[]> {
    if (this.entries) return this.entries;
    try {
      this.entries = this.file.read();
    } catch (error) {
      this.log(`group history begins anew: ${getErrorMessage(error)}`);
      // The empty map is kept, so a file that can't be read is tried once and not at each message.
      this.entries = new Map();
    }
    return this.entries;
  }

  private getLimit({ isGroup, chatId }: ChannelEnvelope): number {
    if (!isGroup) return 0;
    // A chat id that equals an inherited name such as "constructor" mustn't find anything here.
    const ofGroup = Object.hasOwn(this.config.groups, chatId)
      ? this.config.groups[chatId]?.groupHistoryLimit
      : undefined;
    const others = findGroupConfig(this.config, '*')?.groupHistoryLimit;
    // The group's own limit wins, then that of '*', then the channel's. A 0 counts as set: a group
    // with 0 stays off even if '*' says 20. A limit of 2.7 becomes 2, and 0.5 becomes 0.
    const limit = ofGroup ?? others ?? this.config.groupHistoryLimit ?? 0;
    return Number.isFinite(limit) && limit > 0 ? Math.floor(limit) : 0;
  }
}

function makeKey({ chatId, threadId }: ChannelEnvelope): string {
  // JSON keeps the two parts apart whatever characters they hold. Without a thread the second part
  // is null, as in ["5",null].
  return JSON.stringify([chatId, threadId]);
}

const CONTEXT_MARKER = '[Earlier messages in this group, for context only]';
const CURRENT_MESSAGE_MARKER = '[Current message]';
const GROUP_HISTORY_ENTRY_TEXT_LIMIT = 500;
const FIELD_LIMIT = 128;
