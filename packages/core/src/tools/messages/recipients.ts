/** Whom the model can write to: each row knows its addresses, lists them and delivers. */
import type { Config } from '../../config/config.ts';

export interface Recipient {
  /** Absent for a remark about the others. */
  address?: string;
  description: string;
}

export interface RecipientRow {
  list(config: Config): Recipient[] | Promise<Recipient[]>;
  /** Gives what the model is told. `reviewedIn` is the mode in which the user has read the text. */
  deliver(config: Config, address: string, message: string, reviewedIn?: string): Promise<string>;
  /** Takes all that no other row has, since its recipients have more than one address. */
  takesOthers?(config: Config): boolean;
  /** What is written leaves the session, so the user is asked first. */
  isOutside?: true;
}

export async function findRecipientRow(
  config: Config,
  address: string,
): Promise<RecipientRow | undefined> {
  for (const row of RECIPIENTS) {
    if (row.takesOthers) {
      if (row.takesOthers(config)) return row;
    } else if ((await row.list(config)).some(each => each.address === address)) return row;
  }
  return undefined;
}

/** Running sessions write to each other. */
export function hasOtherSessions(config: Config): boolean {
  return config.isInteractive() && config.getAgentsSettings().crossSessionMessaging === true;
}

export const RECIPIENTS: readonly RecipientRow[] = [
  {
    list: config =>
      (config.getBackgroundTaskRegistry()?.getAll() ?? [])
        .filter(({ isBackgrounded }) => isBackgrounded)
        .map(({ agentId, subagentType, description, status }) => ({
          address: agentId,
          description: `task_id: ${agentId} · ${subagentType} · ${status} · ${description}`,
        })),
    async deliver(config, agentId, message) {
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
    takesOthers: hasOtherSessions,
    async list(config) {
      if (!hasOtherSessions(config)) return [];
      const { describePeers } = await import('../../peerMessaging/sendToPeer.ts');
      const { peers, notice } = await describePeers(config, await findReserved(config));
      return [...peers, { description: notice }];
    },
    async deliver(config, address, text, reviewedIn) {
      const { sendToPeer } = await import('../../peerMessaging/sendToPeer.ts');
      const isReserved = await findReserved(config);
      return sendToPeer(config, { address, text, reviewedIn, isReserved });
    },
  },
];

/** An address in this session wins over the name of another one. */
async function findReserved(config: Config): Promise<(address: string) => boolean> {
  const own = await Promise.all(
    RECIPIENTS.filter(row => !row.takesOthers).map(row => row.list(config)),
  );
  const addresses = new Set(own.flat().map(({ address }) => address));
  const { isInProcessRecipient } = await import('../../peerMessaging/peerAddressing.ts');
  return address => isInProcessRecipient(address) || addresses.has(address);
}
