/*
 * Puts the agents of an earlier run back into the registry from their saved records, and starts
 * one again when it is to go on. An agent must be in the registry before it can be resumed or
 * given up, so loading comes first for those of an earlier run. Resuming checks the record, its
 * folder and its definition, reads the transcript, and launches the agent under its old id.
 * Messages that come in the meantime share that one start through `operations`.
 */
import { existsSync } from 'node:fs';
import type { Config } from '../../config/config.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { FORK_AGENT } from '../definitions/builtinAgents.ts';
import type { SubagentConfig } from '../definitions/subagentConfig.ts';
import { findAgentFolder } from '../records/agentFolder.ts';
import {
  getAgentMetaPath,
  getAgentMetaTerminalSummary,
  patchAgentMeta,
  readAgentMeta,
  readAgentMetas,
} from '../records/agentMeta.ts';
import { getTranscriptPath, readAgentHistory } from '../records/agentTranscript.ts';
import type { BackgroundAgentEntry } from './backgroundTaskRegistry.ts';

/** Brings back the agents of an earlier run, and lets an agent go on from its own transcript. */
export class BackgroundAgentResumeService {
  private readonly config: Config;
  /**
   * By agent id, and only while a start is under way. `messages` is the very array that `resume`
   * empties, so what is pushed here reaches it.
   */
  private readonly operations = new Map<string, { messages: string[]; run: Promise<void> }>();

  constructor(config: Config) {
    this.config = config;
  }

  /** Gives those that were interrupted. Finished ones can be reached again, too. */
  async loadPausedBackgroundAgents(_sessionId: string): Promise<BackgroundAgentEntry[]> {
    const registry = this.config.getBackgroundTaskRegistry();
    if (!registry) return [];
    const paused: BackgroundAgentEntry[] = [];
    for (const meta of await readAgentMetas(findAgentFolder(this.config))) {
      const { agentId, description, agentType, startTime, status, lastError, prompt } = meta;
      const { toolUseId } = meta;
      // Agents already known are passed over, so loading twice registers nothing twice and leaves
      // live entries alone.
      if (registry.get(agentId) || status === 'cancelled' || meta.isForeground) continue;
      const isInterrupted = status === 'running';
      // Only interrupted agents are looked up, so that a missing definition shows on the entry
      // before anyone tries to resume it. `resume` looks again, as definitions can change in
      // between.
      const target = isInterrupted ? await this.resolveResumeTarget(agentType) : undefined;
      // The order of the spreads matters: a missing definition overwrites the last recorded error.
      // An end time that can't be parsed gives NaN and falls back to the start time, as with an
      // empty `lastUpdatedAt`.
      const entry = registry.register({
        agentId,
        description,
        startTime,
        subagentType: agentType,
        isBackgrounded: true,
        prompt,
        status: isInterrupted ? 'paused' : status,
        ...(!isInterrupted && { endTime: Date.parse(meta.lastUpdatedAt) || startTime }),
        ...(toolUseId && { toolUseId }),
        ...(lastError && { error: lastError }),
        ...(target && 'unavailableReason' in target && { error: target.unavailableReason }),
        outputFile: getTranscriptPath(this.config, agentId),
        abortController: new AbortController(),
      });
      entry.notified = !isInterrupted;
      // Finished agents are left out of the result but stay in the registry, where
      // `resumeBackgroundAgent` finds them.
      if (isInterrupted) paused.push(entry);
      else Object.assign(entry, getAgentMetaTerminalSummary(meta.stats, meta.recentActivities));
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
    // A blank message adds nothing, but its sender still waits for the same run and hears of its
    // failure.
    if (running) {
      if (text) running.messages.push(text);
      return running.run;
    }
    const messages = text ? [text] : [];
    // Nothing is awaited between the lookup above and the `set` below, so two calls can't both
    // start the agent. The `finally` callback runs later than the `set`, even when `resume` fails
    // at once, so no finished operation stays behind.
    const run = this.resume(agentId, messages).finally(() => this.operations.delete(agentId));
    this.operations.set(agentId, { messages, run });
    return run;
  }

  /** For a paused agent that the user gives up: it doesn't come back. */
  async abandonBackgroundAgent(agentId: string): Promise<boolean> {
    const registry = this.config.getBackgroundTaskRegistry();
    // Gives false for an agent that is unknown, running or finished, and leaves its record
    // untouched.
    if (registry?.get(agentId)?.status !== 'paused') return false;
    registry.cancel(agentId);
    const metaPath = getAgentMetaPath(this.config, agentId);
    // The record has to say 'cancelled' as well: the next session reads only that, and skips such
    // agents when loading.
    await patchAgentMeta(metaPath, { status: 'cancelled', lastError: undefined });
    return true;
  }

  private async resolveResumeTarget(
    name: string,
  ): Promise<{ definition: SubagentConfig } | { unavailableReason: string }> {
    // A fork is known by its name without asking the manager. `resume` compares with this same
    // object to tell forks from others.
    if (name === FORK_AGENT.name) return { definition: FORK_AGENT };
    const definition = await this.config.getSubagentManager()?.findSubagentByName(name);
    if (definition) return { definition };
    return { unavailableReason: `Subagent "${name}" is no longer available.` };
  }

  private async resume(agentId: string, messages: string[]): Promise<void> {
    const { config } = this;
    const entry = config.getBackgroundTaskRegistry()?.get(agentId);
    // Finished agents may go on too; only unknown and running ones are refused. This stands before
    // the `try`, so a running agent gets no error written on its entry.
    if (!entry || entry.status === 'running') throw new Error(`Agent ${agentId} can't go on.`);
    try {
      const target = await this.resolveResumeTarget(entry.subagentType);
      if ('unavailableReason' in target) throw new Error(target.unavailableReason);
      const { definition } = target;
      const meta = await readAgentMeta(getAgentMetaPath(config, agentId));
      if (!meta) throw new Error(`What agent ${agentId} did is not saved.`);
      const { approvalMode, model, isolation, workingDirectory, description } = meta;
      const { persistedCliFlags } = meta;
      if (workingDirectory && !existsSync(workingDirectory)) {
        throw new Error(`The worktree in which it worked is gone: ${workingDirectory}`);
      }
      if (workingDirectory) await assertIsWorktree(config, workingDirectory);
      const recorded = await readAgentHistory(getTranscriptPath(config, agentId));
      const { lastUuid } = recorded;
      // Empties the shared array in place. What is taken becomes the prompt, and what is pushed
      // from now on waits for the end of the launch.
      const first = messages.splice(0);
      // Messages 'a' and 'b' become one prompt with a blank line between them. Without any, an
      // agent with a transcript is told to go on, and one that had recorded nothing gets its first
      // task again.
      const prompt = first.join('\n\n') || (recorded.history.length > 0 ? GO_ON : meta.prompt);
      const { launchAgent } = await import('../runtime/launchAgent.ts');
      const isFork = definition === FORK_AGENT;
      const { fork, history } = isFork
        ? await (await import('./resumeFork.ts')).loadForkStart(
            config,
            agentId,
            prompt,
            recorded.history,
          )
        : { fork: undefined, history: recorded.history };
      // The old id, history and last uuid tie the new run to the earlier one, and mode, model and
      // flags come from the record. Keeping `toolUseId` lets `stopWorkOfCalls` still find the
      // agent by its call.
      const { entry: resumed } = await launchAgent(config, {
        definition,
        description,
        prompt,
        fork,
        isolation,
        workingDirectory,
        isBackgrounded: true,
        toolUseId: entry.toolUseId,
        earlier: { agentId, history, lastUuid, approvalMode, model, persistedCliFlags },
      });
      // What was written to it since then.
      for (const later of messages.splice(0)) resumed.deliver?.(later);
    } catch (error) {
      // The entry shows the reason in lists, and the error goes on to everyone who waits for this
      // run. The status isn't changed here, so a paused agent can be tried again.
      entry.error = getErrorMessage(error);
      throw error;
    }
  }
}

/**
 * Called only when the record names a folder. A folder that exists but isn't recorded for this
 * project ends the resume before anything is launched in it.
 */
async function assertIsWorktree(config: Config, worktreePath: string): Promise<void> {
  // Most agents have worked in the folder of the session.
  const { isRecordOfProject } = await import('../../git/worktrees/projectWorktrees.ts');
  if (await isRecordOfProject(config.getTargetDir(), { worktreePath })) return;
  throw new Error(`It worked in a folder that is no worktree of this project: ${worktreePath}`);
}

const GO_ON = 'You were interrupted. Go on where you were.';
