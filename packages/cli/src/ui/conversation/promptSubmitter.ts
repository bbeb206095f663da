/** The one way of everything that is submitted: typed, sent from afar, or given at the start. */
import type { Config } from '@tarn-code/core/config/config';
import { fireUserPromptSubmitHook } from '@tarn-code/core/engine/client/turnHooks';
import type { Part } from '@tarn-code/core/engine/content/contentTypes';
import { partToString } from '@tarn-code/core/engine/content/parts';
import type { InboxSource } from '@tarn-code/core/engine/conversation/inbox';
import type { WorkAhead } from '@tarn-code/core/engine/conversation/workAhead';
import { wrapUserPromptSubmitContext } from '@tarn-code/core/hooks/promptContext';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { LoadedSettings } from '../../config/settings/settings.ts';
import { noteInteraction } from '../../housekeeping/noteInteraction.ts';
import { isBtwCommand, isSlashCommand } from '../../slashCommands/model/matchSlashCommand.ts';
import type { CommandScreen } from '../../slashCommands/model/slashCommand.ts';
import type { SlashCommandHost } from '../../slashCommands/registry/runSlashCommand.ts';
import type { SlashOutcome } from '../../slashCommands/registry/slashOutcome.ts';
import { StateStore } from '../../utils/stateStore.ts';
import type { HistoryItemContent } from '../history/historyItem.ts';
import { type NewSubmission, PromptQueue } from '../prompt/promptQueue.ts';
import type { SubmitOptions } from '../prompt/submitPrompt.ts';
import type { InterfaceRequests } from './interfaceRequests.ts';
import type { QueuedUserMessage } from './queuedMessages.ts';
import { SideQuestion } from './sideQuestion.ts';
import { prepareSteerInput, type ResolvedSteerMessages } from './steerInput.ts';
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
  /** What was sent for the latest prompts, by what was typed. */
  private readonly sentTexts = new Map<string, string>();

  constructor(options: PromptSubmitterOptions) {
    this.options = options;
    this.sideQuestion = new SideQuestion(options.turns.screen.state);
  }

  /** `text` as it goes to the model; in shell mode without the "!". */
  readonly submit = async (
    text: string,
    options: SubmitOptions & { shellModeActive?: boolean } = {},
  ): Promise<void> => {
    if (text.trim() === '') return;
    noteInteraction();
    const submission = classify(text, options);
    if (submission.text.trim() === '') return;
    if (this.isFree() && this.queue.isEmpty) return await this.process(submission);
    if (submission.kind === 'command' && (await this.mayRunNow(submission.text))) {
      if (await this.runCommand(submission, new AbortController().signal)) return;
      // It only begins with a path, and waits or joins the turn like every other prompt.
      submission.kind = 'prompt';
    }
    this.queue.add(submission);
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
    if (next) void this.process(next);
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
    this.isHeld = !this.queue.isEmpty;
    work?.abort();
    const wasRunning = this.options.turns.cancelOngoingRequest() || work !== undefined;
    if (!wasRunning) this.isHeld = isHeld;
    return wasRunning;
  };

  /** All waiting prompts as a text for the input. Commands and shell lines need no model. */
  readonly takePrompts = (): string => {
    this.isHeld = false;
    return this.queue.takePromptsAsText();
  };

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
  readonly inboxSource: InboxSource = {
    kind: 'prompt',
    take: signal =>
      prepareSteerInput(this.queue.takeForRunningTurn(), signal, {
        putBack: messages => this.queue.putBack(messages),
        resolve: messages => this.resolveForRunningTurn(messages, signal),
      }),
  };

  private isFree(): boolean {
    const { isReady, turns } = this.options;
    return !this.work && isReady() && turns.isIdle();
  }

  private async mayRunNow(text: string): Promise<boolean> {
    if (!this.options.isReady()) return false;
    const { mustDeferDuringStreaming } = await loadSlashCommands();
    return !(await mustDeferDuringStreaming(text, this.options.config));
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
    const { text } = submission;
    if (isBtwCommand(text)) {
      void this.sideQuestion.ask(text, this.createHost());
      return true;
    }
    this.commandStart = Date.now();
    try {
      const { runSlashCommand } = await loadSlashCommands();
      const outcome = await runSlashCommand(text, this.createHost(), signal);
      if (outcome.kind === 'not_a_command') return false;
      const name = /^\s*\/(\S+)/.exec(text)?.[1];
      if (name) this.options.onCommandUsed(name);
      this.carryOut(outcome, submission);
      return true;
    } finally {
      this.commandStart = undefined;
    }
  }

  private createHost(): SlashCommandHost {
    const { config, settings, addItem, screen, turns } = this.options;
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
    const { turns, addItem } = this.options;
    this.rememberSentText(submittedPrompt, text);
    const item = { type: 'user', text: submittedPrompt } as const;
    // It has left the input already, and what it mentions may take its time.
    this.state.set({ isWorking: true, pendingItem: item });
    const resolved = await this.resolveMentions(text, signal);
    this.state.set({ isWorking: true, pendingItem: null });
    if (!resolved.parts) {
      // The prompt must not get lost, whatever became of its mentions.
      this.restore(text);
      for (const item of resolved.items) addItem(item);
      return;
    }
    const { parts, record } = resolved;
    const workAhead = this.options.takeWorkAhead?.(text);
    void turns.submitTurn(parts, {
      submittedPrompt,
      items: [item, ...resolved.items],
      onAccepted: record,
      ...(workAhead && { workAhead }),
    });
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

  private async resolveMentions(query: string, signal: AbortSignal): Promise<ResolvedPrompt> {
    const { handleAtCommand } = await import('../../mentions/handleAtCommand.ts');
    const { processedQuery, shouldProceed, toolDisplays, notices, record } = await handleAtCommand({
      query,
      signal,
      config: this.options.config,
      messageId: Date.now(),
      onDebugMessage: message => logger.debug(message),
    });
    const items: HistoryItemContent[] = [
      ...(toolDisplays.length > 0 ? [{ type: 'tool_group', tools: toolDisplays } as const] : []),
      ...notices.map(text => ({ type: 'info', text }) as const),
    ];
    return { items, parts: shouldProceed ? (processedQuery ?? undefined) : undefined, record };
  }

  private async resolveForRunningTurn(
    messages: readonly QueuedUserMessage[],
    signal: AbortSignal,
  ): Promise<ResolvedSteerMessages> {
    const { config, addItem } = this.options;
    const resolved: Array<ResolvedPrompt & { message: QueuedUserMessage }> = [];
    const refused = new Set<QueuedUserMessage>();
    for (const message of messages) {
      const prompt = await this.resolveMentions(message.text, signal);
      if (prompt.parts && !(await this.askHooks(message, prompt.parts, signal))) {
        refused.add(message);
      } else resolved.push({ message, ...prompt });
    }
    const sent = resolved.flatMap(({ message, items, parts, record }) =>
      parts ? [{ message, items, parts, record }] : [],
    );
    return {
      parts: sent.flatMap(({ parts }) => parts),
      restoreMessages: messages.filter(message => !refused.has(message)),
      accept: () => {
        for (const { message, items, parts, record } of sent) {
          const { text, submittedPrompt = text } = message;
          addItem({ type: 'user', text: submittedPrompt });
          for (const item of items) addItem(item);
          record();
          config.getChatRecordingService()?.recordMidTurnUserMessage(parts, submittedPrompt);
        }
      },
    };
  }

  /** As the engine does with a prompt that opens a turn. False when it must not be sent. */
  private async askHooks(
    { text, submittedPrompt = text }: QueuedUserMessage,
    parts: Part[],
    signal: AbortSignal,
  ): Promise<boolean> {
    const { config, addItem } = this.options;
    const prompt = partToString(parts);
    const verdict = await fireUserPromptSubmitHook(config, prompt, submittedPrompt, signal);
    const { blockedBecause: reason, context } = verdict;
    if (context) parts.push({ text: wrapUserPromptSubmitContext(context) });
    if (reason === undefined) return true;
    addItem({ type: 'user_prompt_submit_blocked', reason });
    this.restore(text);
    return false;
  }
}

/** The first frame does without it. */
function loadSlashCommands(): Promise<
  typeof import('../../slashCommands/registry/runSlashCommand.ts')
> {
  return import('../../slashCommands/registry/runSlashCommand.ts');
}

interface ResolvedPrompt {
  /** What is shown below the prompt. */
  items: HistoryItemContent[];
  /** Nothing when it can't be sent. */
  parts: Part[] | undefined;
  /** Notes in the transcript what was read for it. */
  record: () => void;
}

const MAX_SENT_TEXTS = 20;

function classify(
  text: string,
  { deferUntilIdle = false, submittedPrompt, shellModeActive = false }: SubmitClassification,
): NewSubmission {
  const common = { deferUntilIdle, ...(submittedPrompt !== undefined && { submittedPrompt }) };
  if (shellModeActive) return { kind: 'shell', text, ...common };
  if (text.startsWith('!')) return { kind: 'shell', text: text.slice(1).trim(), ...common };
  return { kind: isSlashCommand(text) ? 'command' : 'prompt', text, ...common };
}

type SubmitClassification = SubmitOptions & { shellModeActive?: boolean };

const logger = createDebugLogger('SUBMIT');
