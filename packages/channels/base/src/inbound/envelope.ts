import type { SessionTarget } from '../routing/sessionTarget.ts';

/**
 * One message of a chat, as its adapter hands it over. Envelopes are known by identity: an adapter makes
 * one object for each message and never a copy.
 */
export interface ChannelEnvelope {
  channelName: string;
  senderId: string;
  senderName?: string;
  chatId: string;
  chatName?: string;
  threadId?: string;
  /** Of the platform. */
  messageId?: string;
  /** Becomes the prompt. */
  text: string;
  /** What the user has typed, where `text` holds more than that. */
  displayText?: string;
  /** Where `displayText` begins in `text`. */
  displayTextOffset?: number;
  /** What the rule about prefixes looks at, when it is neither of the two. */
  messagePrefixText?: string;
  /** The message that this one answers. */
  referencedText?: string;
  isGroup: boolean;
  isMentioned: boolean;
  isReplyToBot: boolean;
  /**
   * It can't answer the question that is open now: it was written before that, by somebody else, or to
   * somebody else.
   */
  isNoAnswer?: boolean;
  /** The adapter only hears it. It becomes a part of the group's history, and no prompt. */
  isOverheard?: boolean;
  /** Another program wrote it. */
  isFromBot?: boolean;
  /** Other members that are mentioned. */
  mentionedMemberIds?: readonly string[];
  images?: readonly ChannelImage[];
  /** Whatever else came with it. The text names each of them. */
  filePaths?: readonly string[];
  /** Further lines for the agent. */
  metadata?: string;
  bypassMessagePrefix?: boolean;
  /** It stands in no group that could be let in or not, such as a comment in a document. Its sender counts. */
  bypassGroupPolicy?: boolean;
  /** The adapter has written the text itself. */
  syntheticText?: boolean;
  /** The text says already who speaks. */
  alreadyPrefixed?: boolean;
  /** The named task for which it was written. Set by the channel, and by no adapter. */
  taskName?: string;
}

export interface ChannelImage {
  /** In Base64. */
  data: string;
  mimeType: string;
}

export function getTarget(envelope: ChannelEnvelope): SessionTarget {
  const { channelName, senderId, chatId, threadId, isGroup, taskName } = envelope;
  return {
    channelName,
    senderId,
    chatId,
    ...(threadId !== undefined && { threadId }),
    isGroup,
    ...(taskName !== undefined && { taskName }),
  };
}
