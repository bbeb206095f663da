/** Whom the model can write to: each row knows its addresses, lists them and delivers. */

import { retainAgentTasks } from '../../agents/background/retainedAgents.ts';
import { findMemberByName, isLeaderName, LEADER_NAME } from '../../agents/team/memberNames.ts';
import type { Config } from '../../config/config.ts';
import { getSessionConfig } from '../../config/derivedConfig.ts';
import { getTeamIdentity } from '../../runtime/asyncContexts.ts';

export interface Recipient {
  /** Absent for a remark about the others. */
  address?: string;
  description: string;
}

export interface OutgoingMessage {
  text: string;
  /** What the user reads of it. */
  summary?: string | undefined;
  /** There when it is more than words. */
  type?: 'shutdown_request' | undefined;
  /** The mode in which the user has read the text. */
  reviewedIn?: string | undefined;
}

export interface RecipientRow {
  list(config: Config): Recipient[] | Promise<Recipient[]>;
  /** For addresses that are not on the list, or can be written in several ways. */
  owns?(config: Config, address: string): boolean;
  /** Gives what the model is told. */
  deliver(config: Config, address: string, message: OutgoingMessage): Promise<string>;
  /** What is written leaves the session, so the user is asked first. */
  isOutside?: true;
  /** Fails when the message could not go out anyway. */
  check?(config: Config, address: string): Promise<void>;
}

export async function findRecipientRow(
  config: Config,
  address: string,
): Promise<RecipientRow | undefined> {
  for (const row of RECIPIENTS) {
    const isOwner = row.owns
      ? row.owns(config, address)
      : (await row.list(config)).some(each => each.address === address);
    if (isOwner) return row;
  }
  return undefined;
}

/** Running sessions write to each other. */
export function hasOtherSessions(config: Config): boolean {
  return config.isInteractive() && config.getAgentsSettings().crossSessionMessaging === true;
}

/** Its members report by themselves, so they are on no list. */
const TEAM: RecipientRow = {
  list: () => [],
  owns(config, address) {
    const team = config.getActiveTeam();
    if (!team || !isInTeam(config)) return false;
    const { members, leadAgentId } = team.teamFile;
    const isKnown = isLeaderName(address) || findMemberByName(members, address) !== undefined;
    return address === '*' || address === leadAgentId || isKnown;
  },
  async deliver(config, address, { text, summary, type }) {
    const team = config.getActiveTeam();
    if (!team) throw new Error('The team is gone.');
    const sender = getTeamIdentity()?.memberName ?? LEADER_NAME;
    if (type === 'shutdown_request') {
      if (sender !== LEADER_NAME) throw new Error('Only the leader can ask a teammate to end.');
      await team.requestShutdown(address, text);
      return `${address} ends its step, reports and is gone.`;
    }
    if (address !== '*') {
      await team.sendMessage(sender, address, text, { summary });
      return `${address} reads the message with its next step.`;
    }
    const { total, failed } = await team.broadcast(text, sender);
    const lost =
      failed.length > 0 ? ` These have ended and did not get it: ${failed.join(', ')}.` : '';
    return `Sent to ${total - failed.length} of ${total}.${lost}`;
  },
};

/** Agents that a member has started for its own task belong to no team. */
export function isInTeam(config: Config): boolean {
  const isLeader = getSessionConfig(config) === config;
  return config.getActiveTeam() !== undefined && (isLeader || getTeamIdentity() !== undefined);
}

export const RECIPIENTS: readonly RecipientRow[] = [
  TEAM,
  {
    list: config =>
      retainAgentTasks(config.getBackgroundTaskRegistry()?.getAll() ?? [])
        .filter(({ isBackgrounded }) => isBackgrounded)
        .map(({ agentId, subagentType, description, status }) => ({
          address: agentId,
          description: `task_id: ${agentId} · ${subagentType} · ${status} · ${description}`,
        })),
    // Older ones are not listed any more, and still there.
    owns: (config, agentId) =>
      config.getBackgroundTaskRegistry()?.get(agentId)?.isBackgrounded === true,
    async deliver(config, agentId, { text: message }) {
      const agent = config.getBackgroundTaskRegistry()?.get(agentId);
      if (agent?.status === 'running' && agent.deliver) {
        agent.deliver(message);
        return `Agent ${agentId} is at work and reads the message with its next step.`;
      }
      await config.getBackgroundTaskRegistry()?.waitForEnd(agentId);
      await config.getBackgroundAgentResumeService()?.resumeBackgroundAgent(agentId, message);
      return `Agent ${agentId} goes on with the message. Its result comes by itself.`;
    },
  },
  {
    isOutside: true,
    // All that no other row has, since a session has more than one address.
    owns: hasOtherSessions,
    async list(config) {
      if (!hasOtherSessions(config)) return [];
      const { describePeers } = await import('../../peerMessaging/sendToPeer.ts');
      const { peers, notice } = await describePeers(config, await findReserved(config));
      return [...peers, { description: notice }];
    },
    async check(config, address) {
      const { assertPeer } = await import('../../peerMessaging/sendToPeer.ts');
      await assertPeer(config, { address, isReserved: await findReserved(config) });
    },
    async deliver(config, address, { text, reviewedIn }) {
      const { sendToPeer } = await import('../../peerMessaging/sendToPeer.ts');
      const isReserved = await findReserved(config);
      return sendToPeer(config, { address, text, reviewedIn, isReserved });
    },
  },
];

/** An address in this session wins over the name of another one. */
async function findReserved(config: Config): Promise<(address: string) => boolean> {
  const rows = RECIPIENTS.filter(row => !row.isOutside);
  const own = await Promise.all(rows.map(row => row.list(config)));
  const addresses = new Set(own.flat().map(({ address }) => address));
  const { isInProcessRecipient } = await import('../../peerMessaging/peerAddressing.ts');
  return address =>
    isInProcessRecipient(address) ||
    addresses.has(address) ||
    rows.some(row => row.owns?.(config, address));
}
