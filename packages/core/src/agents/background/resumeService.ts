import type { Config } from '../../config/config.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import {
  getTranscriptPath,
  readAgentHistory,
  readAgentMetas,
  writeAgentMeta,
} from '../records/agentFiles.ts';
import type { BackgroundAgentEntry } from './backgroundTaskRegistry.ts';

/** Brings back the agents of an earlier run, and lets an agent go on from its own transcript. */
export class BackgroundAgentResumeService {
  private readonly config: Config;
  private readonly operations = new Map<string, { messages: string[]; run: Promise<void> }>();

  constructor(config: Config) {
    this.config = config;
  }

  /** Gives those that were interrupted. Finished ones can be reached again, too. */
  async loadPausedBackgroundAgents(_sessionId: string): Promise<BackgroundAgentEntry[]> {
    const registry = this.config.getBackgroundTaskRegistry();
    if (!registry) return [];
    const paused: BackgroundAgentEntry[] = [];
    for (const meta of await readAgentMetas(this.config)) {
      const { agentId, description, agentType, startTime, status } = meta;
      if (registry.get(agentId) || status === 'cancelled') continue;
      const entry = registry.register({
        ...{ agentId, description, startTime, subagentType: agentType, isBackgrounded: true },
        status: status === 'running' ? 'paused' : status,
        outputFile: getTranscriptPath(this.config, agentId),
        abortController: new AbortController(),
      });
      entry.notified = status !== 'running';
      if (status === 'running') paused.push(entry);
    }
    return paused;
  }

  buildRecoveredBackgroundAgentsModelNotice(count: number): string {
    const who = count === 1 ? '1 background agent was' : `${count} background agents were`;
    return `${who} interrupted when the session was left, and paused. list_agents shows them; a message by send_message lets one go on where it was, task_stop gives it up.`;
  }

  /** Several messages at once lead to one run. Fails when the agent can't go on. */
  async resumeBackgroundAgent(agentId: string, message = ''): Promise<void> {
    const running = this.operations.get(agentId);
    const text = message.trim();
    if (running) {
      if (text) running.messages.push(text);
      return running.run;
    }
    const messages = text ? [text] : [];
    const run = this.resume(agentId, messages).finally(() => this.operations.delete(agentId));
    this.operations.set(agentId, { messages, run });
    return run;
  }

  /** For a paused agent that the user gives up: it doesn't come back. */
  async abandonBackgroundAgent(agentId: string): Promise<boolean> {
    const registry = this.config.getBackgroundTaskRegistry();
    if (registry?.get(agentId)?.status !== 'paused') return false;
    registry.cancel(agentId);
    const meta = (await readAgentMetas(this.config)).find(each => each.agentId === agentId);
    const lastUpdatedAt = new Date().toISOString();
    if (meta) await writeAgentMeta(this.config, { ...meta, status: 'cancelled', lastUpdatedAt });
    return true;
  }

  private async resume(agentId: string, messages: string[]): Promise<void> {
    const { config } = this;
    const entry = config.getBackgroundTaskRegistry()?.get(agentId);
    if (!entry || entry.status === 'running') throw new Error(`Agent ${agentId} can't go on.`);
    const { subagentType, description } = entry;
    const definition = await config.getSubagentManager()?.findSubagentByName(subagentType);
    if (!definition) throw new Error(`Subagent "${subagentType}" is no longer available.`);
    const meta = (await readAgentMetas(config)).find(each => each.agentId === agentId);
    if (!meta) throw new Error(`What agent ${agentId} did is not saved.`);
    const { history, lastUuid } = await readAgentHistory(config, agentId);
    const { launchAgent } = await import('../runtime/launchAgent.ts');
    try {
      await launchAgent(config, {
        ...{ definition, description, isBackgrounded: true },
        prompt: messages.join('\n\n') || (history.length > 0 ? GO_ON : meta.prompt),
        earlier: { agentId, history, lastUuid, approvalMode: meta.approvalMode },
      });
    } catch (error) {
      entry.error = getErrorMessage(error);
      throw error;
    }
  }
}

const GO_ON = 'You were interrupted. Go on where you were.';
