import { isDeepStrictEqual } from 'node:util';
import type { Config } from '../../config/config.ts';
import { mayRunProjectCode } from '../../config/trustVerdict.ts';
import { readGitOverview } from '../../git/gitProbe.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { LlmChat } from '../chat/llmChat.ts';
import type { Content } from '../content/contentTypes.ts';
import { getStartupContextLength } from '../content/startupEntries.ts';
import { formatDateForContext } from '../prompts/environmentContext.ts';
import { getInitialChatHistory } from '../prompts/startupHistory.ts';
import type { ConversationStart } from './recordedOpening.ts';
import type { ReminderQueues } from './reminderQueues.ts';
import { buildMainSessionSystemInstruction } from './systemInstruction.ts';
import { fireSessionStartHook } from './turnHooks.ts';
import type { SessionStartSource } from './turnOptions.ts';

/**
 * What every conversation of a session begins with: the instructions, at their end the words of the
 * start hooks, and a first entry about the surroundings.
 */
export class ConversationOpening {
  /** Which the first entry names. */
  startDirectory: string | undefined;
  /** Settles when all of it is there. The first request waits for that, the user does not. */
  completion: Promise<void> = Promise.resolve();
  private readonly config: Config;
  private readonly reminders: ReminderQueues;
  private readonly getChat: () => LlmChat | undefined;
  private gitStatus: Promise<string | undefined> | undefined;
  private hookContext: string | undefined;
  private earlier: ConversationStart | undefined;
  private start: ConversationStart | undefined;
  private recorded: ConversationStart | undefined;

  constructor(config: Config, reminders: ReminderQueues, getChat: () => LlmChat | undefined) {
    this.config = config;
    this.reminders = reminders;
    this.getChat = getChat;
  }

  begin(chat: LlmChat, source: SessionStartSource): void {
    this.completion = this.complete(chat, source);
  }

  /** The conversation goes on as it began, if that was not long ago. */
  resume(earlier: ConversationStart | undefined): void {
    this.earlier = earlier;
    this.gitStatus = earlier && Promise.resolve(earlier.gitStatus);
  }

  /** Again when the model has been told of other tools or skills since. */
  record(): void {
    const { start, reminders } = this;
    if (!start) return;
    const said = this.getChat()?.getHistoryShallow().slice(start.entries.length) ?? [];
    // A hook may have refused the first prompt.
    if (said.length === 0) return;
    const current = { ...start, ...reminders.getAnnounced() };
    if (isDeepStrictEqual(current, this.recorded)) return;
    this.recorded = current;
    this.config.getChatRecordingService()?.recordConversationStart(current);
  }

  /** A summary stands behind a first entry that tells of everything as it is now. */
  noteCompression(): void {
    const history = this.getChat()?.getHistoryShallow() ?? [];
    const entries = history.slice(0, getStartupContextLength(history));
    if (this.start && entries.length > 0) this.start = { ...this.start, entries };
  }

  /** The next conversation has start hooks of its own. */
  forgetHooks(): void {
    this.hookContext = undefined;
  }

  /** For a session that goes on in another folder. */
  forgetGitStatus(): void {
    this.gitStatus = undefined;
  }

  async refreshInstruction(): Promise<void> {
    if (!this.getChat()) return;
    const [gitStatus] = await Promise.all([
      this.readGitStatus(),
      this.config.getToolRegistry()?.warmAll(),
    ]);
    const chat = this.getChat();
    chat?.setSystemInstruction(buildMainSessionSystemInstruction(this.config, gitStatus));
    if (this.hookContext) chat?.setSessionStartContext(this.hookContext);
  }

  /** Runs the start hooks; what they say becomes the end of the instructions. */
  async runHooks(source: SessionStartSource, signal?: AbortSignal): Promise<void> {
    const chat = this.getChat();
    const context = await fireSessionStartHook(this.config, source, signal);
    // The conversation may have been cleared meanwhile; the new one has hooks of its own.
    if (!context || chat !== this.getChat()) return;
    this.hookContext = context;
    chat?.setSessionStartContext(context);
  }

  /** Where there is one. */
  async refreshFirstEntry(): Promise<void> {
    const chat = this.getChat();
    if (!chat || getStartupContextLength(chat.getHistoryShallow()) === 0) return;
    replaceFirstEntries(chat, await this.buildFirstEntries());
  }

  /** Never fails: a conversation can do without. */
  private async complete(chat: LlmChat, source: SessionStartSource): Promise<void> {
    try {
      const [entries] = await Promise.all([
        this.buildFirstEntries(),
        this.refreshInstruction(),
        this.runHooks(source),
      ]);
      replaceFirstEntries(chat, entries);
    } catch (error) {
      logger.warn('The conversation starts without its context:', error);
    }
  }

  private async buildFirstEntries(): Promise<Content[]> {
    const { config, reminders, earlier } = this;
    this.startDirectory = config.getTargetDir();
    this.earlier = undefined;
    const isSame = earlier && isDeepStrictEqual(earlier.searchedTools, await this.listSearched());
    const start = isSame ? earlier : await this.describeStart();
    this.start = start;
    if (isSame) this.recorded = earlier;
    // What the entry says need not be said again.
    reminders.restoreTold(start.told);
    reminders.rememberAnnouncedDeferredTools(start.serverTools);
    reminders.rememberAnnouncedMcpServerInstructions(
      new Map(Object.entries(start.serverInstructions)),
    );
    reminders.rememberAnnouncedSkills(start.skills);
    await reminders.seedAgentReminderDedupFromCurrent();
    return [...start.entries];
  }

  private async describeStart(): Promise<ConversationStart> {
    const { config } = this;
    const folder = config.getTargetDir();
    const [[entries, skills], gitStatus, searchedTools] = await Promise.all([
      getInitialChatHistory(config),
      this.readGitStatus(),
      this.listSearched(),
    ]);
    const registry = config.getToolRegistry();
    const summary = registry?.getDeferredToolSummary() ?? [];
    return {
      folder,
      day: formatDateForContext(),
      gitStatus,
      entries,
      searchedTools,
      serverTools: summary
        .filter(({ name, serverName }) => serverName && !registry?.isDeferredToolRevealed(name))
        .map(({ name }) => name),
      serverInstructions: Object.fromEntries(registry?.getMcpServerInstructions() ?? []),
      skills: skills.map(({ name }) => name),
    };
  }

  private async listSearched(): Promise<string[]> {
    const registry = this.config.getToolRegistry();
    await registry?.warmAll();
    const summary = registry?.getDeferredToolSummary() ?? [];
    return summary.filter(({ serverName }) => !serverName).map(({ name }) => name);
  }

  /** Taken once: an instruction that changes costs the provider's prompt cache. */
  private readGitStatus(): Promise<string | undefined> {
    this.gitStatus ??= readGitOverview(this.config.getTargetDir(), {
      isTrusted: mayRunProjectCode(this.config.isTrustedFolder()),
    });
    return this.gitStatus;
  }
}

/** Some may be there already: a summary is recorded with the entry that was before it. */
function replaceFirstEntries(chat: LlmChat, entries: readonly Content[]): void {
  const history = chat.getHistoryShallow();
  chat.setHistory([...entries, ...history.slice(getStartupContextLength(history))]);
}

const logger = createDebugLogger('CLIENT');
