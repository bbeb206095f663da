import type { ChannelEnvelope } from '../inbound/envelope.ts';
import { sanitizeSenderName } from '../text/guards.ts';
import {
  OBSERVED_CONTACT_RETENTION_SECONDS,
  type Observation,
  type ObservedContactStore,
  type ObservedContacts,
} from './observedContactStore.ts';

/** What a channel does with the people it has seen. The message goes on, whatever becomes of the file. */
export class ChannelContacts {
  private readonly store: ObservedContactStore;
  private readonly channelName: string;
  private readonly log: (text: string) => void;

  constructor(store: ObservedContactStore, channelName: string, log: (text: string) => void) {
    this.store = store;
    this.channelName = channelName;
    this.log = log;
  }

  record(envelope: ChannelEnvelope): void {
    try {
      this.store.observe(this.channelName, describeObservation(envelope));
    } catch {
      this.log('observed contact persistence failed.');
    }
  }

  /** All of this channel. Nothing when the file can't be read. */
  list(): ObservedContacts | undefined {
    const isOwn = (each: { channelName: string }) => each.channelName === this.channelName;
    try {
      const { users, groups } = this.store.list(OBSERVED_CONTACT_RETENTION_SECONDS);
      return { users: users.filter(isOwn), groups: groups.filter(isOwn) };
    } catch {
      return undefined;
    }
  }

  /** How a member was called last, in that chat rather than elsewhere. */
  findSenderName({
    chatId,
    senderId,
  }: Pick<ChannelEnvelope, 'chatId' | 'senderId'>): string | undefined {
    // Without the file he goes by his number.
    const { users, groups } = this.list() ?? { users: [], groups: [] };
    const inChat = groups.filter(({ id }) => id === chatId);
    const seen = [...inChat.flatMap(group => group.users), ...users];
    return seen.find(({ id }) => id === senderId)?.label;
  }
}

/** Who has written, and where. Who has no name goes by his number. */
function describeObservation(envelope: ChannelEnvelope): Observation {
  const { senderId, senderName, chatId, chatName, threadId, isGroup } = envelope;
  const identify = (id: string, name = '') => {
    const label = sanitizeSenderName(name);
    return { id, label: label === 'unknown' ? id : label };
  };
  return {
    user: identify(senderId, senderName),
    ...(isGroup && { group: identify(chatId, chatName) }),
    ...(isGroup && threadId !== undefined && { topic: { id: threadId, label: threadId } }),
  };
}
