import { Conversation } from '@tarn-code/core/engine/conversation/conversation';
import { approveWaitingCalls } from '@tarn-code/core/engine/conversation/waitingCalls';
import type { WorkAhead } from '@tarn-code/core/engine/conversation/workAhead';
import { GOAL_PAUSE_REASON_INTERRUPTED } from '@tarn-code/core/goals/goalState';
import { subscribeToGoals } from '@tarn-code/core/goals/sessionGoals';
import { Logger } from '@tarn-code/core/sessions/messageLog';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { WatcherFrontEnd } from '../../config/watchers/startWatchers.ts';
import { t } from '../../i18n/translate.ts';
import type { CommandContext } from '../../slashCommands/model/slashCommand.ts';
import { StateStore } from '../../utils/stateStore.ts';
import { readPreferredEditor } from '../editors/preferredEditor.ts';
import { describeGoalChange } from '../history/goalStatus.ts';
import type { HistoryItemContent } from '../history/historyItem.ts';
import { HistoryStore } from '../history/historyStore.ts';
import { AgentQueueStore } from '../prompt/agentQueueStore.ts';
import { toText } from '../prompt/promptQueue.ts';
import { type SortOptions, sortSubmission } from '../prompt/sortSubmission.ts';
import type { StartingSession } from '../startupSequence.ts';
import { writeOsc52 } from '../terminal/clipboardCopy.ts';
import { CommandList } from './commandList.ts';
import { InterfaceRequests } from './interfaceRequests.ts';
import { PromptSubmitter } from './promptSubmitter.ts';
import type { PromptSuggestion } from './promptSuggestions.ts';
import { SessionStart } from './sessionStart.ts';
import { ShellCommandRunner } from './shellCommandRunner.ts';
import { ToolCallStore } from './toolCallStore.ts';
import { TurnRunner } from './turnRunner.ts';
import { recordWaitingPrompts } from './waitingPrompts.ts';

/** For programs that need the terminal for themselves. */
export interface TerminalHandOver {
  leave: () => void;
  enter: () => void;
}

/**
 * A session with a user in front of it, whichever interface shows it: made before the first frame,
 * and complete without one. Interfaces follow its stores and fulfil its requests.
 */
export class InterfaceSession {
  readonly starting: StartingSession;
  readonly terminal: TerminalHandOver;
  readonly requests = new InterfaceRequests();
  readonly history = new HistoryStore();
  readonly messageLog: Logger;
  readonly conversation: Conversation;
  readonly tools = new ToolCallStore();
  readonly turns: TurnRunner;
  readonly shell: ShellCommandRunner;
  readonly prompts: PromptSubmitter;
  readonly commands: CommandList;
  readonly start: SessionStart;
  /** For the agents with whom the user can talk. */
  readonly agentQueues: AgentQueueStore;
  /** A likely next prompt, for users who want to have it proposed. */
  readonly suggestion = new StateStore<PromptSuggestion | undefined>(undefined);
  /** What the interface does about changed settings. It adds the rest when it is there. */
  settingsFrontEnd: WatcherFrontEnd = {
    notify: (type, text) => void this.history.addItem({ type, text }),
  };

  /** Of the prompt that was just sent, if it was the proposed one. */
  private workAhead: { prompt: string; work: WorkAhead } | undefined;

  constructor(starting: StartingSession, terminal: TerminalHandOver) {
    const { config, settings } = starting;
    const { addItem, loadHistory } = this.history;
    const request = this.requests.send;
    this.starting = starting;
    this.terminal = terminal;
    this.messageLog = new Logger(config.getSessionId(), config.getStorage());
    this.conversation = new Conversation({
      config,
      audience: 'user',
      editor: {
        getPreferredEditor: () => readPreferredEditor(settings.merged.general?.preferredEditor),
        onEditorOpen: terminal.leave,
        onEditorClose: terminal.enter,
      },
    });
    this.turns = new TurnRunner({
      config,
      addItem,
      markCommandAsPrompt: this.history.markCommandAsPrompt,
      conversation: this.conversation,
      tools: this.tools,
      promptLog: this.messageLog,
      hasUserSentMore: () => this.prompts.isNext(),
      restorePrompt: text =>
        request({ type: 'restore_prompt', text: this.prompts.findSentText(text) }),
    });
    this.history.beforeAdding = this.turns.screen.settleOlder;
    this.shell = new ShellCommandRunner({ config, addItem });
    this.commands = new CommandList(config);
    this.prompts = new PromptSubmitter({
      config,
      settings,
      addItem,
      request,
      turns: this.turns,
      screen: {
        changeSession: sessionId => this.changeSession(sessionId),
        copyText: writeOsc52,
        getItems: this.history.items.get,
      },
      runShellCommand: (command, signal) => this.shell.run(command, signal),
      onCommandUsed: name => void this.commands.noteUse(name),
      reloadCommands: () => this.commands.reload(),
      isReady: () => this.start.isReady(),
      takeWorkAhead: prompt => {
        const { workAhead } = this;
        this.workAhead = undefined;
        if (workAhead?.prompt === prompt) return workAhead.work;
        workAhead?.work.drop();
        return undefined;
      },
    });
    this.start = new SessionStart({
      session: starting,
      conversation: this.conversation,
      messageLog: this.messageLog,
      addItem,
      loadHistory,
      request,
      returnQueue: this.returnQueue,
      sendQueue: () => this.sendWaiting(),
    });
    recordWaitingPrompts(config, this.prompts.queue, () => !this.turns.isIdle());
    this.agentQueues = new AgentQueueStore(config, text => void addItem({ type: 'error', text }));
    this.conversation.hearUser(this.prompts.messageHost);
    this.conversation.inbox.subscribe(this.turns.deliverNews);
    this.prompts.state.subscribe(this.turns.deliverNews);
    subscribeToGoals(config, ({ goal }, cause, isRestored) => {
      const item = isRestored ? undefined : describeGoalChange(cause, goal);
      if (item) this.turns.screen.addItem(item);
    });
    this.turns.screen.state.subscribe(this.sendWaiting);
  }

  /** Runs behind the first frame. */
  readonly begin = async (screen: { canScroll: boolean }): Promise<void> => {
    void this.commands.load();
    const started = this.start.run(screen);
    const stopWaiting = this.start.state.subscribe(() => {
      if (this.start.state.get().phase === 'starting') return;
      stopWaiting();
      const { promptInteractive } = this.starting.args;
      if (promptInteractive?.trim()) void this.submit(promptInteractive);
      this.sendWaiting();
    });
    await started;
  };

  /** Takes whatever the user sends off: prompts, commands and, behind a "!", shell lines. */
  readonly submit = async (text: string, options: SortOptions = {}): Promise<void> => {
    const { start, messageLog, prompts } = this;
    this.endSuggestion(text);
    const submission = sortSubmission(text, options);
    const { kind } = submission;
    // Whoever wants to leave does not wait for the start of the session.
    if (!start.isReady() && kind === 'quit') {
      this.requests.send({ type: 'quit', messages: [] });
      return;
    }
    // The first prompt may be faster than the log. Nobody wants to find "/quit" on top of it.
    if (kind !== 'shell' && kind !== 'quit') {
      void messageLog.initialize().then(() => messageLog.logMessage('user', text));
    }
    // Commands work without a model, and "/quit" must work in any case.
    if (kind === 'prompt' && !(await start.canReachModel())) {
      // While a model is being connected the prompt waits for it.
      if (start.isReady()) {
        this.requests.send({ type: 'restore_prompt', text });
        return;
      }
    }
    const { config } = this.starting;
    const mode = config.getApprovalMode();
    await prompts.submit(submission);
    // A command may have changed it while calls wait for an answer.
    if (config.getApprovalMode() !== mode) void this.autoApproveOnModeChange();
  };

  readonly endSuggestion = (sentText?: string): void => {
    const suggestion = this.suggestion.get();
    if (!suggestion) return;
    this.suggestion.set(undefined);
    const work = suggestion.end(sentText);
    if (work && sentText !== undefined) this.workAhead = { prompt: sentText, work };
  };

  /**
   * Goes on with a saved session in this window, or with a new one. Fails, and leaves everything as it
   * is, when that can't be opened.
   */
  readonly changeSession = async (sessionId?: string): Promise<void> => {
    const { config } = this.starting;
    const { goOnWithSession, startNewSession } = await import(
      '@tarn-code/core/engine/conversation/switchSession'
    );
    const { prompts } = this;
    const sentForNext = prompts.takeSentBehindCommand();
    this.returnQueue();
    prompts.sideQuestion.cancel();
    this.endSuggestion();
    const host = this.start.createHost();
    try {
      if (sessionId === undefined) {
        const warnings: string[] = [];
        const showWarning = (text: string) => void warnings.push(text);
        await startNewSession(config, this.conversation, { ...host, showWarning });
        this.history.clearItems();
        // Those of the new session, such as that it is not saved, belong on its empty screen.
        warnings.forEach(host.showWarning);
      } else {
        await goOnWithSession(config, this.conversation, sessionId, host);
      }
    } catch (error) {
      prompts.queue.putBack(sentForNext);
      this.returnQueue();
      throw error;
    }
    prompts.queue.putBack(sentForNext);
    this.turns.leaveSession();
    this.messageLog.setSession(config.getSessionId());
    this.start.tellUnanswered();
    this.start.followSchedules();
    // What others have written may be for this session, or have missed the last one.
    this.conversation.inbox.tell();
  };

  /**
   * Stops the turn, or else what goes on beside it, such as a goal that is being checked or waits for
   * its next turn. False when there was nothing.
   */
  readonly cancel = (): boolean => {
    const { config } = this.starting;
    if (this.prompts.cancel() || this.prompts.sideQuestion.cancel()) return true;
    const arena = config.getArenaManager();
    if (arena?.isRunning()) {
      void arena.cancel();
      return true;
    }
    const goals = config.getGoalRuntime();
    if (goals?.getSnapshot().goal?.status !== 'active') return false;
    goals
      .dispatch({ action: 'pause', reason: GOAL_PAUSE_REASON_INTERRUPTED })
      .catch(error => this.history.addItem({ type: 'error', text: getErrorMessage(error) }));
    return true;
  };

  /** For prompts of another program. False while something else is under way. */
  readonly submitRemote = (text: string): boolean => {
    if (!this.turns.isIdle() || this.prompts.state.get().isWorking) return false;
    void this.submit(text);
    return true;
  };

  /** The input keeps them, also for the next start. */
  readonly returnQueue = (): void => {
    const text = this.prompts.takePrompts();
    if (text) this.requests.send({ type: 'restore_prompt', text });
  };

  /** At the end of the program. Only prompts can wait for the next start. */
  readonly leaveQueue = (): void => {
    this.returnQueue();
    const left = this.prompts.queue.take(() => true).map(each => toText([each]));
    if (left.length === 0) return;
    const text = t('Not run any more:\n{{lines}}', { lines: left.join('\n') });
    this.history.addItem({ type: 'warning', text });
  };

  /** Shows something about an answer that is complete, while its turn still goes on. */
  readonly addBelowAnswer = (item: HistoryItemContent): void => this.turns.screen.addItem(item);

  /** Shows what a choice in a dialog has led to, also when the session is resumed. */
  readonly recordDialogResult = (rawCommand: string, item: HistoryItemContent): void => {
    this.history.addItem(item);
    this.starting.config
      .getChatRecordingService()
      ?.recordSlashCommand({ phase: 'result', rawCommand, outputHistoryItems: [item] });
  };

  /** After a change of the approval mode: answers the calls that wait and need no answer any more. */
  readonly autoApproveOnModeChange = (): Promise<void> => {
    const { config } = this.starting;
    return approveWaitingCalls(this.tools.state.get().calls, config.getApprovalMode(), config);
  };

  /** For commands that propose their arguments while they are typed. */
  readonly getCommandContext = (): CommandContext => {
    const { config, settings } = this.starting;
    const { turns, history, commands } = this;
    const isIdleRef = {
      get current() {
        return turns.isIdle();
      },
    };
    return {
      services: { config, settings },
      ui: {
        isIdleRef,
        pendingItem: null,
        reloadCommands: commands.reload,
        addItem: (item, timestamp) => void history.addItem(item, timestamp),
        setPendingItem: () => {},
      },
      executionMode: 'interactive',
    };
  };

  dispose(): void {
    this.turns.dispose();
  }

  private readonly sendWaiting = (): void => {
    if (this.turns.screen.state.get().streamingState === 'idle') this.prompts.drain();
  };
}
