/**
 * What the model has been told of tools, tool servers, skills and subagents, and what it has yet to
 * be told. The start-up entry speaks of those that are there at the start; this is for the changes.
 */
import type { Config } from '../../config/config.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { DeferredToolSummary } from '../../tools/base/toolRegistry.ts';
import type { Content } from '../content/contentTypes.ts';
import {
  buildChangedAgentsReminder,
  buildChangedMcpToolsReminder,
  buildChangedSkillsReminder,
  buildMcpServerInstructionsReminderFromEntries,
} from '../prompts/reminders.ts';

export interface AnnouncedNames {
  serverTools: readonly string[];
  serverInstructions: Readonly<Record<string, string>>;
  skills: readonly string[];
  /** The reminders that told of some of them, after the first entry. */
  told?: readonly string[];
}

export class ReminderQueues {
  private readonly config: Config;
  private announcedMcpToolNames = new Set<string>();
  private readonly pendingAddedMcpTools = new Map<string, DeferredToolSummary>();
  private readonly pendingRemovedMcpToolNames = new Set<string>();
  /** By the exact text: a server may change it. */
  private readonly announcedMcpServerInstructions = new Map<string, string>();
  private readonly pendingMcpServerInstructions = new Map<string, string>();
  private announcedSkillNames = new Set<string>();
  private announcedAgentNames = new Set<string>();
  /** Word for word, since the first entry. */
  private readonly told = new Set<string>();

  constructor(config: Config) {
    this.config = config;
  }

  /** What a resumed conversation has told since its first entry. A new entry says all there is. */
  restoreTold(texts: readonly string[] = []): void {
    this.told.clear();
    for (const text of texts) this.told.add(text);
  }

  /** False when something that was told since the first entry has gone from the history. */
  areKnownFrom(history: readonly Content[]): boolean {
    if (this.told.size === 0) return true;
    const texts = new Set(history.flatMap(({ parts = [] }) => parts.map(({ text }) => text)));
    return [...this.told].every(text => texts.has(text));
  }

  /** The names that the model has been told, by the first entry or since. */
  getAnnounced(): AnnouncedNames {
    return {
      serverTools: [...this.announcedMcpToolNames],
      serverInstructions: Object.fromEntries(this.announcedMcpServerInstructions),
      skills: [...this.announcedSkillNames],
      ...(this.told.size > 0 && { told: [...this.told] }),
    };
  }

  // Tools of servers

  /** The model has just been told of exactly these. */
  rememberAnnouncedDeferredTools(names: readonly string[] = []): void {
    this.announcedMcpToolNames = new Set(names);
    this.pendingAddedMcpTools.clear();
    this.pendingRemovedMcpToolNames.clear();
  }

  queueAddedMcpToolsReminder(deferred: readonly DeferredToolSummary[]): void {
    const fromServers = deferred.filter(isFromServer);
    const serverToolNames = new Set(fromServers.map(getName));
    const known = new Set(this.config.getToolRegistry()?.getAllToolNames());

    for (const name of this.pendingAddedMcpTools.keys()) {
      if (!serverToolNames.has(name)) this.pendingAddedMcpTools.delete(name);
    }
    for (const name of this.pendingRemovedMcpToolNames) {
      if (serverToolNames.has(name) || known.has(name))
        this.pendingRemovedMcpToolNames.delete(name);
    }
    // One that has been loaded since is still there.
    for (const name of this.announcedMcpToolNames) {
      if (!serverToolNames.has(name) && !known.has(name)) this.pendingRemovedMcpToolNames.add(name);
    }
    for (const tool of fromServers) {
      if (!this.announcedMcpToolNames.has(tool.name))
        this.pendingAddedMcpTools.set(tool.name, tool);
    }
  }

  takeChangedMcpToolsReminder(): string | undefined {
    const added = [...this.pendingAddedMcpTools.values()];
    const removed = [...this.pendingRemovedMcpToolNames];
    const reminder = buildChangedMcpToolsReminder(added, removed);
    if (!reminder) return undefined;
    this.noteTold(reminder);
    for (const name of removed) this.announcedMcpToolNames.delete(name);
    for (const { name } of added) this.announcedMcpToolNames.add(name);
    this.pendingAddedMcpTools.clear();
    this.pendingRemovedMcpToolNames.clear();
    return reminder;
  }

  // Instructions of servers

  rememberAnnouncedMcpServerInstructions(instructions: ReadonlyMap<string, string>): void {
    for (const [server, text] of instructions)
      this.announcedMcpServerInstructions.set(server, text);
    this.pendingMcpServerInstructions.clear();
  }

  queueMcpServerInstructionsReminder(instructions: ReadonlyMap<string, string>): void {
    this.pendingMcpServerInstructions.clear();
    // A server that comes back is told of again, even with the same text.
    for (const server of this.announcedMcpServerInstructions.keys()) {
      if (!instructions.has(server)) this.announcedMcpServerInstructions.delete(server);
    }
    for (const [server, text] of instructions) {
      const isNew = text !== this.announcedMcpServerInstructions.get(server);
      if (text.trim() && isNew) this.pendingMcpServerInstructions.set(server, text);
    }
  }

  takeMcpServerInstructionsReminder(): string | undefined {
    const reminder = buildMcpServerInstructionsReminderFromEntries(
      this.pendingMcpServerInstructions,
    );
    if (reminder) this.rememberAnnouncedMcpServerInstructions(this.pendingMcpServerInstructions);
    return this.noteTold(reminder);
  }

  // Skills and subagents

  rememberAnnouncedSkills(names: readonly string[]): void {
    this.announcedSkillNames = new Set(names);
  }

  async takeChangedSkillsReminder(): Promise<string | undefined> {
    const manager = this.config.getSkillManager();
    if (!manager) return undefined;
    const { entries } = await manager.collectAvailableSkillEntries(this.config);
    const { added, removed } = compare(this.announcedSkillNames, entries);
    this.rememberAnnouncedSkills(entries.map(getName));
    return this.noteTold(buildChangedSkillsReminder(added, removed));
  }

  /** The tool that starts subagents has just told the model of the current ones. */
  async seedAgentReminderDedupFromCurrent(): Promise<void> {
    try {
      const agents = (await this.config.getSubagentManager()?.listSubagents()) ?? [];
      this.announcedAgentNames = new Set(agents.map(getName));
    } catch (error) {
      logger.warn('seedAgentReminderDedupFromCurrent failed', error);
      // An old list would keep new agents from the model.
      this.announcedAgentNames = new Set();
    }
  }

  async takeChangedAgentsReminder(): Promise<string | undefined> {
    const agents = await this.config.getSubagentManager()?.listSubagents();
    if (!agents) return undefined;
    const { added, removed } = compare(this.announcedAgentNames, agents);
    this.announcedAgentNames = new Set(agents.map(getName));
    return this.noteTold(buildChangedAgentsReminder(added, removed));
  }

  private noteTold(reminder: string | undefined): string | undefined {
    if (reminder) this.told.add(reminder);
    return reminder;
  }
}

interface Named {
  name: string;
}

function getName({ name }: Named): string {
  return name;
}

function isFromServer({ serverName }: DeferredToolSummary): boolean {
  return serverName !== undefined;
}

function compare<Entry extends Named>(announced: ReadonlySet<string>, current: readonly Entry[]) {
  const names = new Set(current.map(getName));
  return {
    added: current.filter(({ name }) => !announced.has(name)),
    removed: [...announced].filter(name => !names.has(name)),
  };
}

const logger = createDebugLogger('CLIENT');
