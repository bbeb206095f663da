/** The one way of everything that is submitted: typed, sent from afar, or given at the start. */
import type { Config } from '@tarn-code/core/config/config';
import type {
  MessageHost,
  MessageOutcome,
} from '@tarn-code/core/engine/conversation/midTurnMessages';
import {
  type ReadMessage,
  readMessage,
  type UserMessage,
} from '@tarn-code/core/engine/conversation/userMessage';
import type { WorkAhead } from '@tarn-code/core/engine/conversation/workAhead';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { LoadedSettings } from '../../config/settings/settings.ts';
import { noteInteraction } from '../../housekeeping/noteInteraction.ts';
import type { CommandScreen } from '../../slashCommands/model/slashCommand.ts';
import type { SlashCommandHost } from '../../slashCommands/registry/runSlashCommand.ts';
import type { SlashOutcome } from '../../slashCommands/registry/slashOutcome.ts';
import { StateStore } from '../../utils/stateStore.ts';
import type { HistoryItemContent } from '../history/historyItem.ts';
import { type NewSubmission, PromptQueue, type QueuedSubmission } from '../prompt/promptQueue.ts';
import type { InterfaceRequests } from './interfaceRequests.ts';
import { SideQuestion } from './sideQuestion.ts';
import type { TurnRunner } from './turnRunner.ts';

export interface PromptSubmitterOptions {
  config: Config;
  settings: LoadedSettings;
  turns: Pick<
    TurnRunner,
    'submitTurn' | 'isIdle' | 'cancelOngoingRequest' | 'runClientTool' | 'screen'
  >;
  addItem: (item: HistoryItemContent, timestamp?: number) => unknown;
  screen?: CommandScreen;
  runShellCommand: (command: string, signal: AbortSignal) => Promise<void>;
  /** Asks the interface for what only it can do. */
  request: InterfaceRequests['send'];
  onCommandUsed: (name: string) => void;
  reloadCommands: () => Promise<void>;
  /** What was done already for a prompt, if that is the one which was expected. */
  takeWorkAhead?: (prompt: string) => WorkAhead | undefined;
  /** While the session is still starting everything waits. */
  isReady: () => boolean;
}

export interface SubmissionState {
  /** Something is under way that is no turn of the model. */
  isWorking: boolean;
  /** What a running command shows, or a prompt that is not with the model yet. */
  pendingItem: HistoryItemContent | null;
}

/** A command that takes longer works on something, and the prompt is free. */
const DIALOG_MS = 500;

export class PromptSubmitter {
  readonly queue = new PromptQueue();
  readonly state = new StateStore<SubmissionState>({ isWorking: false, pendingItem: null });
  readonly sideQuestion: SideQuestion;
  private readonly options: PromptSubmitterOptions;
  private work: AbortController | undefined;
  /** A shell line may run for hours, and holds nobody up. */
  private isShellWork = false;
  private commandStart: number | undefined;
  /** After a cancel nothing goes out by itself: whoever stops the agent wants to say something. */
  private isHeld = false;
  /** Prompts are on their way into the running turn, and come back if it ends before. */
  private areJoining = false;
  /** What waited already when the current work began; the rest of the queue was sent behind it. */
  private sentBefore: readonly QueuedSubmission[] = [];
  /** What was sent for the latest prompts, by what was typed. */
  private readonly sentTexts = new Map<string, string>();

  constructor(options: PromptSubmitterOptions) {
    this.options = options;
    this.sideQuestion = new SideQuestion(options.turns.screen.state);
  }

  readonly submit = async (submission: NewSubmission): Promise<void> => {
    if (submission.text.trim() === '') return;
    noteInteraction();
    // A command sends nothing that was held back: `/clear` after a cancel is no word to go on.
    const isNextInLine = this.queue.isEmpty || (this.isHeld && submission.kind !== 'prompt');
    if (this.isFree() && isNextInLine) {
      this.sentBefore = this.queue.state.get();
      return await this.process(submission);
    }
    const mayRunNow = isCommand(submission) && (await this.mayRunNow(submission.text));
    if (mayRunNow && (await this.runCommand(submission, new AbortController().signal))) return;
    // A text that only begins with a path waits or joins the turn like every other prompt.
    this.queue.add(mayRunNow ? { ...submission, kind: 'prompt' } : submission);
    this.release();
  };

  /** A command was sent just now. It may open a dialog, for which the next keys are meant. */
  isCommandStarting(): boolean {
    const { commandStart } = this;
    return commandStart !== undefined && Date.now() - commandStart < DIALOG_MS;
  }

  /** Whether something that the user has sent is about to go out. */
  isNext(): boolean {
    const isWaiting = !this.isHeld && !this.queue.isEmpty;
    return isWaiting || (this.work !== undefined && !this.isShellWork);
  }

  /** Sends what waits, as far as nothing else is under way. */
  readonly drain = (): void => {
    if (this.isHeld || !this.isFree()) return;
    const next = this.queue.takeNext();
    if (!next) return;
    this.sentBefore = [];
    void this.process(next);
  };

  /** Lets out what a cancel has held back. */
  readonly release = (): void => {
    this.isHeld = false;
    this.drain();
  };

  /** Stops whatever is under way; what waits stays. False when nothing was. */
  readonly cancel = (): boolean => {
    const { work, isHeld } = this;
    // Before the end of the turn is heard, which would send the next prompt.
    this.isHeld = this.areJoining || !this.queue.isEmpty;
    work?.abort();
    const wasRunning = this.options.turns.cancelOngoingRequest() || work !== undefined;
    if (!wasRunning) this.isHeld = isHeld;
    return wasRunning;
  };

  /** All waiting prompts as a text for the input. Commands and shell lines need no model. */
  readonly takePrompts = (): string => {
    const text = this.queue.takePromptsAsText();
    this.isHeld &&= !this.queue.isEmpty;
    return text;
  };

  /** Behind "/clear", a prompt is meant for the new session. */
  readonly takeSentBehindCommand = (): QueuedSubmission[] =>
    this.work && !this.isShellWork ? this.queue.take(each => !this.sentBefore.includes(each)) : [];

  /** The newest submission as a text for the input; what was sent before it goes on waiting. */
  readonly takeQueueForEditing = (): string => {
    const text = this.queue.takeLastAsText();
    this.isHeld &&= !this.queue.isEmpty;
    return text;
  };

  /** For a prompt that comes back: with its pastes, since their placeholders mean nothing now. */
  readonly findSentText = (submittedPrompt: string): string =>
    this.sentTexts.get(submittedPrompt) ?? submittedPrompt;

  /** Prompts that reach the model while it works. */
  readonly messageHost: MessageHost<WaitingMessage> = {
    takeMessages: () => {
      // The turn may be one that nobody has typed, such as a scheduled one.
      if (this.isHeld) return [];
      const taken = this.queue.takeForRunningTurn();
      this.areJoining = taken.length > 0;
      return taken.map(submission => {
        const { text, submittedPrompt: displayText = text } = submission;
        return { text, displayText, submission };
      });
    },
    settle: outcomes => {
      this.areJoining = false;
      this.queue.putBack(
        outcomes.flatMap(({ kind, message }) =>
          kind === 'needs_answer' ? message.submission : [],
        ),
      );
      for (const outcome of outcomes) this.showOutcome(outcome);
    },
  };

  private isFree(): boolean {
    const { isReady, turns } = this.options;
    return !this.work && isReady() && turns.isIdle();
  }

  private async mayRunNow(text: string): Promise<boolean> {
    if (!this.options.isReady()) return false;
    // The keys behind it must not reach the prompt while this is being found out.
    this.commandStart = Date.now();
    const { mustDeferDuringStreaming } = await loadSlashCommands();
    const mustWait = await mustDeferDuringStreaming(text, this.options.config);
    if (mustWait) this.commandStart = undefined;
    return !mustWait;
  }

  private async process(submission: NewSubmission): Promise<void> {
    const controller = new AbortController();
    const { signal } = controller;
    this.work = controller;
    this.isShellWork = submission.kind === 'shell';
    this.state.set({ isWorking: true, pendingItem: null });
    try {
      if (submission.kind === 'shell') await this.options.runShellCommand(submission.text, signal);
      else if (submission.kind === 'prompt' || !(await this.runCommand(submission, signal))) {
        await this.sendPrompt(submission, signal);
      }
    } catch (error) {
      logger.error('A submission has failed:', error);
      this.options.addItem({ type: 'error', text: getErrorMessage(error) });
    } finally {
      this.work = undefined;
      this.state.set({ isWorking: false, pendingItem: null });
    }
    this.drain();
  }

  /** False for a text that only looks like a command. */
  private async runCommand(submission: NewSubmission, signal: AbortSignal): Promise<boolean> {
    const { kind, text } = submission;
    this.commandStart = Date.now();
    try {
      if (kind === 'side_question') {
        void this.sideQuestion.ask(text, this.createHost());
        return true;
      }
      const { runSlashCommand } = await loadSlashCommands();
      const outcome = await runSlashCommand(text, this.createHost(), signal);
      if (outcome.kind === 'not_a_command') return false;
      const name = /^\s*\/(\S+)/.exec(text)?.[1];
      if (name) this.options.onCommandUsed(name);
      // What was typed behind the command counts on the answer to its dialog.
      const holdsOthers = outcome.kind === 'open_dialog' && signal === this.work?.signal;
      if (holdsOthers) this.isHeld = !this.queue.isEmpty;
      this.carryOut(outcome, submission);
      return true;
    } finally {
      this.commandStart = undefined;
    }
  }

  private createHost(): SlashCommandHost {
    const { config, settings, addItem, screen, turns, reloadCommands } = this.options;
    const isIdleRef = {
      get current() {
        return turns.isIdle();
      },
    };
    return {
      config,
      settings,
      mode: 'interactive',
      isIdleRef,
      reloadCommands,
      addItem: (item, timestamp) => void addItem(item, timestamp),
      ...(screen && { screen }),
      runTool: (name, args) => turns.runClientTool(name, args),
      pendingItem: this.state.get().pendingItem,
      setPendingItem: pendingItem => this.state.set({ ...this.state.get(), pendingItem }),
    };
  }

  private carryOut(outcome: SlashOutcome, { text, submittedPrompt = text }: NewSubmission): void {
    const { turns, request } = this.options;
    switch (outcome.kind) {
      case 'handled':
      case 'not_a_command':
        return;
      case 'blocked':
        this.restore(text);
        return;
      case 'open_dialog':
        request({ type: 'open_dialog', request: outcome.request });
        return;
      case 'quit':
        request({ type: 'quit', messages: outcome.messages });
        return;
      case 'schedule_tool':
        void turns.runClientTool(outcome.toolName, outcome.toolArgs);
        return;
      case 'submit_prompt': {
        const { content, modelOverride, onComplete } = outcome;
        // The command itself stands in the history already.
        void turns.submitTurn(content, {
          submittedPrompt,
          items: [],
          ...(modelOverride && { modelOverride }),
          ...(onComplete && { onComplete }),
        });
      }
    }
  }

  private async sendPrompt(
    { text, submittedPrompt = text }: NewSubmission,
    signal: AbortSignal,
  ): Promise<void> {
    const { turns } = this.options;
    this.rememberSentText(submittedPrompt, text);
    const item = { type: 'user', text: submittedPrompt } as const;
    // It has left the input already, and what it mentions may take its time.
    this.state.set({ isWorking: true, pendingItem: item });
    const read = await this.readPrompt({ text, displayText: submittedPrompt }, signal);
    this.state.set({ isWorking: true, pendingItem: null });
    if (!read) return;
    const { parts, onAccepted } = read.request;
    const workAhead = this.options.takeWorkAhead?.(text);
    void turns.submitTurn(parts, {
      submittedPrompt,
      items: [item, ...describeReads(read)],
      ...(onAccepted && { onAccepted }),
      ...(workAhead && { workAhead }),
    });
  }

  /** The prompt must not get lost, whatever becomes of what it mentions. */
  private async readPrompt(
    message: UserMessage,
    signal: AbortSignal,
  ): Promise<ReadMessage | undefined> {
    try {
      return await readMessage(message, this.options.config, signal);
    } catch (error) {
      this.restore(message.text);
      if (!signal.aborted) throw error;
      return undefined;
    }
  }

  private restore(text: string): void {
    this.options.request({ type: 'restore_prompt', text });
  }

  private rememberSentText(submittedPrompt: string, text: string): void {
    if (submittedPrompt === text) return;
    this.sentTexts.delete(submittedPrompt);
    this.sentTexts.set(submittedPrompt, text);
    const [oldest] = this.sentTexts.keys();
    if (this.sentTexts.size > MAX_SENT_TEXTS && oldest !== undefined) this.sentTexts.delete(oldest);
  }

  private showOutcome(outcome: MessageOutcome<WaitingMessage>): void {
    const { addItem } = this.options;
    const { text, displayText } = outcome.message;
    if (outcome.kind === 'taken') {
      addItem({ type: 'user', text: displayText });
      for (const item of describeReads(outcome)) addItem(item);
    } else if (outcome.kind === 'refused') {
      addItem({ type: 'user_prompt_submit_blocked', reason: outcome.reason });
      this.restore(text);
    }
  }
}

/** The first frame does without it. */
function loadSlashCommands(): Promise<
  typeof import('../../slashCommands/registry/runSlashCommand.ts')
> {
  return import('../../slashCommands/registry/runSlashCommand.ts');
}

interface WaitingMessage extends UserMessage {
  displayText: string;
  submission: QueuedSubmission;
}

function isCommand({ kind }: NewSubmission): boolean {
  return kind !== 'prompt' && kind !== 'shell';
}

/** What is shown below a prompt. */
function describeReads({ reads, notices }: Pick<ReadMessage, 'reads' | 'notices'>) {
  const items: HistoryItemContent[] = notices.map(({ text }) => ({ type: 'info', text }));
  if (reads.length > 0) items.unshift({ type: 'tool_group', tools: reads });
  return items;
}

const MAX_SENT_TEXTS = 20;

const logger = createDebugLogger('SUBMIT');
