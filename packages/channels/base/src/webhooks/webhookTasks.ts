/*
 * Lets the agent work on an event from outside and gives back its answer. The task is first
 * checked against the channel's abilities and settings, and its source and target names are looked
 * up to find the chat. Only then are the prompt and the display text built and handed to the
 * channel as one message. A check that fails throws before the channel runs anything.
 */
import { ApprovalMode } from '@tarn-code/core/config/approvalMode';
import type { ChannelConfig } from '../config/channelConfig.ts';
import type { WebhookConfig } from '../config/webhookConfig.ts';
import type { ChannelEnvelope } from '../inbound/envelope.ts';
import type { ProactiveChannel } from '../replies/proactiveDelivery.ts';
import type { SessionTarget } from '../routing/sessionTarget.ts';
import {
  buildChannelWebhookDisplayText,
  buildChannelWebhookPrompt,
  type ChannelWebhookTask,
} from './webhookPrompt.ts';

export interface WebhookChannel extends ProactiveChannel {
  readonly config: Pick<ChannelConfig, 'approvalMode' | 'sessionScope' | 'webhooks'>;
  /** Gives the answer, which the chat gets as well. Nothing when the session is at work. */
  runUnasked(envelope: ChannelEnvelope): Promise<string | undefined>;
}

/** The agent works on the event, and the chat reads its answer. */
export async function runWebhookTask(
  channel: WebhookChannel,
  task: ChannelWebhookTask,
): Promise<string | undefined> {
  const target = resolveWebhookTaskTarget(channel, task);
  // The message counts as addressed to the bot, though no member wrote it. A target that does not
  // say whether it is a group counts as none.
  return channel.runUnasked({
    ...target,
    isGroup: target.isGroup ?? false,
    isMentioned: true,
    isReplyToBot: true,
    text: buildChannelWebhookPrompt(task, target),
    displayText: buildChannelWebhookDisplayText(task),
    syntheticText: true,
    alreadyPrefixed: true,
  });
}

/** The texts of its failures are known to the daemon, which makes codes of them. */
export function resolveWebhookTaskTarget(
  channel: WebhookChannel,
  task: ChannelWebhookTask,
): SessionTarget {
  const { approvalMode, sessionScope, webhooks } = channel.config;
  const refuse = (message: string): never => {
    throw new Error(message);
  };
  // The first check that fails gives the message: an unknown source in a channel of scope 'single'
  // is refused for its scope.
  if (!channel.supportsProactiveSend()) {
    refuse('Channel does not support proactive webhook messages.');
  }
  if (task.channelName !== channel.name) {
    refuse(`Webhook task belongs to ${task.channelName}, not ${channel.name}.`);
  }
  // Nobody is there to approve a step, so a mode such as 'default' is refused.
  if (approvalMode !== ApprovalMode.AUTO && approvalMode !== ApprovalMode.YOLO) {
    refuse('Webhook tasks require unattended approval mode.');
  }
  if (sessionScope === 'single') {
    refuse('Webhook tasks are not supported when sessionScope is single.');
  }
  // Without webhook settings there are no sources, so the task fails with an unknown source rather
  // than a TypeError.
  const target = resolveChannelWebhookTarget(channel.name, webhooks ?? { sources: {} }, task);
  // This asks about the one chat, so it has to wait for the lookup.
  if (!channel.supportsProactiveTarget(target)) {
    refuse('Channel does not support proactive webhook messages for this chat target.');
  }
  return target;
}

/** Own members only: "constructor" is no source. */
function resolveChannelWebhookTarget(
  channelName: string,
  { sources }: WebhookConfig,
  { source, targetRef }: Pick<ChannelWebhookTask, 'source' | 'targetRef'>,
): SessionTarget {
  const targets = Object.hasOwn(sources, source) ? sources[source]?.targets : undefined;
  if (!targets) throw new Error(`Unknown webhook source "${source}".`);
  const target = Object.hasOwn(targets, targetRef) ? targets[targetRef] : undefined;
  if (!target) throw new Error(`Unknown webhook target "${targetRef}" for source "${source}".`);
  return { channelName, ...target };
}
