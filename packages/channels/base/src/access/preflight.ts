/*
 * Decides from a message, the config of its channel and the pairing store whether the agent gets
 * to see it. `admit` runs its checks in a fixed order, and the first objection ends it: the
 * helpers for group and sender return an `Admission` to stop and undefined to go on. Asking for
 * pairing happens inside those helpers, so their place in the order also decides who causes a
 * request to be stored. `mayBeOverheard` applies the same ideas of a known group and a known
 * sender to talk that isn't meant for the bot, and never creates a request.
 */
import { type ChannelConfig, findGroupConfig } from '../config/channelConfig.ts';
import type { ChannelEnvelope } from '../inbound/envelope.ts';
import { applyMessagePrefix, stripMessagePrefix } from '../inbound/messagePrefix.ts';
import type { PairingResult, PairingStore } from './pairingStore.ts';

export type Admission =
  | { kind: 'admitted' }
  /** Without a reply of any kind. */
  | { kind: 'dropped'; reason: string }
  /** A group talks, and not to the bot. */
  | { kind: 'overheard' }
  | { kind: 'pairing'; subject: 'user' | 'group'; result: PairingResult };

export interface Gatekeeper {
  config: Pick<
    ChannelConfig,
    'dmPolicy' | 'groupPolicy' | 'groups' | 'senderPolicy' | 'allowedUsers' | 'messagePrefix'
  >;
  pairing: Pick<PairingStore, 'isApproved' | 'createSubjectRequest'>;
}

/** Decides once for each message whether its writer may talk to the agent. */
export function admit(envelope: ChannelEnvelope, { config, pairing }: Gatekeeper): Admission {
  // Two agents would talk to each other all night.
  if (envelope.isFromBot) return { kind: 'dropped', reason: 'bot' };
  if (!envelope.isGroup && config.dmPolicy === 'disabled') {
    return { kind: 'dropped', reason: 'dm_disabled' };
  }
  // A group message with `bypassGroupPolicy` skips the checks for address and group, but its
  // sender must still be known.
  const isOfGroup = envelope.isGroup && !envelope.bypassGroupPolicy;
  // Has to come before `admitGroup`, which may store a pairing request: otherwise idle talk in a
  // strange group would file one.
  if (isOfGroup && !isAddressed(envelope, config)) return { kind: 'overheard' };
  const ofGroup = isOfGroup ? admitGroup(envelope, config, pairing) : undefined;
  if (ofGroup) return ofGroup;
  // Who approves a group approves its members.
  const isGroupEnough = isOfGroup && config.groupPolicy === 'pairing';
  const ofSender = isGroupEnough ? undefined : admitSender(envelope, config, pairing);
  if (ofSender) return ofSender;
  // Comes last, so a stranger who leaves out the prefix is still offered pairing instead of being
  // dropped for it.
  const hasPrefix = applyMessagePrefix(envelope, config.messagePrefix);
  return hasPrefix ? { kind: 'admitted' } : { kind: 'dropped', reason: 'no_prefix' };
}

export function isKnownGroup(
  id: string,
  { groups }: Pick<ChannelConfig, 'groups'>,
  pairing: Pick<PairingStore, 'isApproved'>,
): boolean {
  // `Object.hasOwn` keeps an id such as `constructor` from matching what every object inherits. A
  // listed group is settled without asking the store.
  return Object.hasOwn(groups, id) || pairing.isApproved({ type: 'group', id });
}

export function isKnownSender(
  id: string,
  { senderPolicy, allowedUsers }: Pick<ChannelConfig, 'senderPolicy' | 'allowedUsers'>,
  pairing: Pick<PairingStore, 'isApproved'>,
): boolean {
  // An approval in the store counts under the `allowlist` policy too, not only under pairing.
  return (
    senderPolicy === 'open' || allowedUsers.includes(id) || pairing.isApproved({ type: 'user', id })
  );
}

/**
 * Whether what a member says to his group may be kept for its next prompt. Who may not talk to the agent doesn't
 * reach it through the words of others either, and strange groups leave nothing here.
 */
export function mayBeOverheard(
  { chatId, senderId }: Pick<ChannelEnvelope, 'chatId' | 'senderId'>,
  { config, pairing }: { config: Gatekeeper['config']; pairing: Pick<PairingStore, 'isApproved'> },
): boolean {
  switch (config.groupPolicy) {
    case 'disabled':
      return false;
    case 'pairing':
      // The sender isn't asked about, just as `admit` skips him when the policy is `pairing`.
      return isKnownGroup(chatId, config, pairing);
    case 'allowlist':
      // Looks at the config alone: a group that was once approved by pairing doesn't count under
      // this policy.
      return Object.hasOwn(config.groups, chatId) && isKnownSender(senderId, config, pairing);
    case 'open':
      return isKnownSender(senderId, config, pairing);
  }
}

function isAddressed(
  { chatId, text, displayText, isMentioned, isReplyToBot, isOverheard }: ChannelEnvelope,
  config: Gatekeeper['config'],
): boolean {
  // Outweighs a mention, a reply and the prefix.
  if (isOverheard) return false;
  if (isMentioned || isReplyToBot) return true;
  const { messagePrefix: prefix } = config;
  // Compared with undefined, so even an empty rest behind the prefix would count as addressed.
  if (prefix && stripMessagePrefix(displayText ?? text, prefix) !== undefined) return true;
  // Only an explicit `false` opens the group to all talk. Without a config or a setting, a mention
  // is needed.
  return findGroupConfig(config, chatId)?.requireMention === false;
}

function admitGroup(
  { chatId, chatName, senderId, senderName = senderId }: ChannelEnvelope,
  { groupPolicy, groups }: Gatekeeper['config'],
  pairing: Gatekeeper['pairing'],
): Admission | undefined {
  switch (groupPolicy) {
    case 'open':
      return undefined;
    case 'disabled':
      return { kind: 'dropped', reason: 'groups_disabled' };
    case 'allowlist':
      return Object.hasOwn(groups, chatId)
        ? undefined
        : { kind: 'dropped', reason: 'group_not_allowed' };
    case 'pairing': {
      const subject = { type: 'group', id: chatId, ...(chatName && { name: chatName }) } as const;
      // Must precede the request, or a group that is already in would be asked to pair again.
      if (isKnownGroup(chatId, { groups }, pairing)) return undefined;
      const result = pairing.createSubjectRequest(subject, senderId, senderName);
      return { kind: 'pairing', subject: 'group', result };
    }
  }
}

function admitSender(
  { senderId, senderName = senderId }: ChannelEnvelope,
  config: Gatekeeper['config'],
  pairing: Gatekeeper['pairing'],
): Admission | undefined {
  if (isKnownSender(senderId, config, pairing)) return undefined;
  // `open` has passed through `isKnownSender` already, so whoever gets beyond this line is a
  // stranger who may ask.
  if (config.senderPolicy === 'allowlist') return { kind: 'dropped', reason: 'sender_not_allowed' };
  const subject = { type: 'user', id: senderId, name: senderName } as const;
  const result = pairing.createSubjectRequest(subject, senderId, senderName);
  return { kind: 'pairing', subject: 'user', result };
}
