import { StateStore } from '../../utils/stateStore.ts';
import { isQuietGroup } from '../components/toolGroups/toolGroupStatus.ts';
import type { HistoryItemContent, HistoryItemToolGroup } from '../history/historyItem.ts';
import type { HistoryManager } from '../history/historyStore.ts';
import { FrameThrottle } from './frameThrottle.ts';
import type { RetryItems } from './retryCountdown.ts';
import { cancelOpenTools } from './toolDisplay.ts';
import { IDLE_TURN, type LoadingThought, type TurnState } from './turnStore.ts';

export interface TurnScreenOptions {
  addItem: HistoryManager['addItem'];
  /** How much of a growing answer will look the same whatever follows. */
  findSafeSplit: (text: string) => number;
}

/** The part of the conversation that may still change, and how it becomes final. */
export class TurnScreen {
  readonly state = new StateStore<TurnState>(IDLE_TURN);
  private readonly options: TurnScreenOptions;
  private readonly throttle = new FrameThrottle(() => {
    this.commitFinishedText();
    this.publish();
  });
  private isResponding = false;
  private canRetry = false;
  private prompt: readonly HistoryItemContent[] = [];
  private promptTime = 0;
  private answer: { type: 'vururi' | 'vururi_content'; text: string } | undefined;
  private tools: HistoryItemToolGroup | undefined;
  /** Reads and searches that came one after the other. They become final with the next entry. */
  private quietCalls: HistoryItemToolGroup | undefined;
  private thought: LoadingThought | undefined;
  private thoughtText = '';
  private retry: RetryItems | undefined;

  constructor(options: TurnScreenOptions) {
    this.options = options;
  }

  setResponding(isResponding: boolean): void {
    if (!isResponding) this.settleQuietCalls();
    this.isResponding = isResponding;
    this.publish();
  }

  setCanRetry(canRetry: boolean): void {
    this.canRetry = canRetry;
    this.publish();
  }

  // The prompt

  /** It can be taken back until the model has shown something for it. */
  showPrompt(items: readonly HistoryItemContent[], timestamp: number): void {
    this.prompt = items;
    this.promptTime = timestamp;
    this.publish();
  }

  /** False when it stands in the history already, or there was none. */
  takePromptBack(): boolean {
    const isPending = this.prompt.length > 0;
    this.prompt = [];
    this.publish();
    return isPending;
  }

  // What the model says

  appendText(text: string): void {
    if (!this.answer && !text.trim()) return;
    this.clearRetry();
    this.commitThought();
    this.commitPrompt();
    this.answer ??= { type: 'vururi', text: '' };
    this.answer.text += text;
    this.throttle.schedule();
  }

  /** Forgets the unfinished part of an answer that begins anew. Tells whether more of it was shown. */
  dropAnswer(): boolean {
    const wasPartlyFinal = this.answer?.type === 'vururi_content';
    this.answer = undefined;
    this.thought = undefined;
    this.thoughtText = '';
    this.publish();
    return wasPartlyFinal;
  }

  showThought(thought: LoadingThought, addedText: string): void {
    this.clearRetry();
    this.thought = thought;
    this.thoughtText += addedText;
    this.throttle.schedule();
  }

  get loadingThought(): LoadingThought | undefined {
    return this.thought;
  }

  /** What the model thought becomes an entry of its own, before what it says or does next. */
  commitThought(): void {
    const { thought, thoughtText } = this;
    this.thought = undefined;
    this.thoughtText = '';
    if (!thought?.subject && !thoughtText.trim()) return;
    this.commitPrompt();
    this.options.addItem({
      type: 'vururi_thought',
      text: thoughtText.trim(),
      ...(thought?.subject && { subject: thought.subject }),
    });
    this.publish();
  }

  // Tools

  showTools(tools: HistoryItemToolGroup): void {
    this.tools = tools;
    this.publish();
  }

  /** The final form of the group takes the place of the pending one. */
  commitTools(tools: HistoryItemToolGroup): void {
    this.tools = undefined;
    this.commitPending();
    if (isQuietGroup(tools.tools)) {
      this.quietCalls = joinGroups(this.quietCalls, tools);
      this.publish();
    } else this.addItem(tools);
  }

  // The end of things

  /** Adds a final entry below everything that is shown now. */
  addItem(item: HistoryItemContent, timestamp?: number): void {
    this.commitPending();
    this.options.addItem(item, timestamp);
    this.publish();
  }

  /** Makes everything final but the failure that may still be tried again. */
  commitPending(): void {
    this.commitPrompt();
    const { answer, tools } = this;
    this.answer = undefined;
    this.tools = undefined;
    if (answer?.text.trim()) this.options.addItem({ ...answer, text: answer.text.trimEnd() });
    if (tools) this.options.addItem(cancelOpenTools(tools));
    this.publish();
  }

  // Failures

  showRetry(retry: RetryItems): void {
    this.retry = retry;
    this.publish();
  }

  clearRetry(): void {
    if (!this.retry) return;
    this.retry = undefined;
    this.publish();
  }

  /** Something newer is about to be shown. A wait for the next attempt goes on below it. */
  readonly settleOlder = (): void => {
    this.settleQuietCalls();
    if (this.retry && !this.retry.countdown) this.commitRetry();
  };

  /** The user goes on with something else, so the failure takes its place in the history. */
  commitRetry(): void {
    const { retry } = this;
    this.retry = undefined;
    // The hint speaks of a key that no longer does anything.
    if (retry) this.options.addItem({ type: 'error', text: retry.error.text });
    this.publish();
  }

  private settleQuietCalls(): void {
    const { quietCalls } = this;
    this.quietCalls = undefined;
    if (!quietCalls) return;
    this.options.addItem(quietCalls);
    // What comes next may be no part of the turn, such as a prompt that was typed meanwhile.
    this.publish();
  }

  dispose(): void {
    this.throttle.cancel();
  }

  private commitPrompt(): void {
    const { prompt } = this;
    this.prompt = [];
    for (const item of prompt) this.options.addItem(item, this.promptTime);
  }

  /** Keeps the part that is drawn again and again short. */
  private commitFinishedText(): void {
    const { answer } = this;
    if (!answer) return;
    const split = this.options.findSafeSplit(answer.text);
    const finished = answer.text.slice(0, split);
    if (!finished.trim()) return;
    this.options.addItem({ ...answer, text: finished });
    this.answer = { type: 'vururi_content', text: answer.text.slice(split) };
  }

  private publish(): void {
    const { isResponding, prompt, answer, retry, thought, canRetry, quietCalls } = this;
    const running = this.tools;
    const isJoined = Boolean(quietCalls && running && isQuietGroup(running.tools));
    const tools = running && (isJoined ? joinGroups(quietCalls, running) : running);
    this.throttle.cancel();
    this.state.set({
      streamingState: isResponding ? 'responding' : 'idle',
      pendingItems: [
        ...prompt,
        ...(quietCalls && !isJoined ? [quietCalls] : []),
        ...(answer?.text.trim() ? [{ ...answer }] : []),
        ...(tools ? [tools] : []),
        ...(retry ? [retry.error] : []),
        ...(retry?.countdown ? [retry.countdown] : []),
      ],
      loadingThought: thought,
      canRetry,
    });
  }
}

function joinGroups(
  earlier: HistoryItemToolGroup | undefined,
  later: HistoryItemToolGroup,
): HistoryItemToolGroup {
  return earlier ? { ...later, tools: [...earlier.tools, ...later.tools] } : later;
}
