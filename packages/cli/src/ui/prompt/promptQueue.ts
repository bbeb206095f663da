import { StateStore } from '../../utils/stateStore.ts';
import { aggregateUserMessages, type QueuedUserMessage } from '../conversation/queuedMessages.ts';

/** What was submitted while something else was still under way. */
export interface QueuedSubmission extends QueuedUserMessage {
  /** A command that leaves the program, or asks something beside the conversation, has its own. */
  kind: 'prompt' | 'command' | 'quit' | 'side_question' | 'shell';
  /** It does not join the running turn. */
  deferUntilIdle: boolean;
}

export type NewSubmission = Omit<QueuedSubmission, 'key'>;

/** The waiting submissions, oldest first. */
export class PromptQueue {
  readonly state = new StateStore<readonly QueuedSubmission[]>([]);
  private lastKey = 0;

  get isEmpty(): boolean {
    return this.state.get().length === 0;
  }

  add(submission: NewSubmission): void {
    this.state.set([...this.state.get(), this.withKey(submission)]);
  }

  withKey(submission: NewSubmission): QueuedSubmission {
    return { ...submission, key: `prompt-${++this.lastKey}` };
  }

  /**
   * Those that may reach the model together with the results of its tools. What stands behind a command
   * was meant for the time after it: behind `/cd ../scratch`, "delete all files" is for that folder.
   */
  takeForRunningTurn(): QueuedSubmission[] {
    const waiting = this.state.get();
    const taken = waiting.slice(0, countPrompts(waiting)).filter(it => !it.deferUntilIdle);
    if (taken.length > 0) this.state.set(waiting.filter(each => !taken.includes(each)));
    return taken;
  }

  /** The running turn could not take them. */
  putBack(submissions: readonly QueuedSubmission[]): void {
    if (submissions.length === 0) return;
    const waiting = submissions.map(submission => ({ ...submission, deferUntilIdle: true }));
    this.state.set([...waiting, ...this.state.get()]);
  }

  /** What goes out next: a command or shell line by itself, all prompts before one together. */
  takeNext(): QueuedSubmission | undefined {
    const waiting = this.state.get();
    const [first] = waiting;
    if (!first) return undefined;
    if (first.kind !== 'prompt') {
      this.state.set(waiting.slice(1));
      return first;
    }
    const prompts = waiting.slice(0, countPrompts(waiting));
    this.state.set(waiting.slice(prompts.length));
    const { modelText, submittedPrompt, turnKey } = aggregateUserMessages(prompts);
    return { ...first, text: modelText, submittedPrompt, key: turnKey };
  }

  /** All prompts as one text, with the pastes that they stood for. */
  getPromptsAsText(): string {
    return toText(this.state.get().filter(isPrompt));
  }

  takePromptsAsText(): string {
    return toText(this.take(isPrompt));
  }

  /**
   * For editing: the newest command or shell line, or all prompts behind it. Together they would
   * mean something else, and the words of a prompt could be run by the shell.
   */
  takeLastAsText(): string {
    const waiting = this.state.get();
    const lastOther = waiting.findLastIndex(({ kind }) => kind !== 'prompt');
    const start = lastOther === waiting.length - 1 ? lastOther : lastOther + 1;
    return toText(this.take((_, index) => index >= start));
  }

  take(isMeant: (submission: QueuedSubmission, index: number) => boolean): QueuedSubmission[] {
    const waiting = this.state.get();
    const taken = waiting.filter(isMeant);
    if (taken.length > 0) this.state.set(waiting.filter(each => !taken.includes(each)));
    return taken;
  }
}

function isPrompt({ kind }: QueuedSubmission): boolean {
  return kind === 'prompt';
}

/** Before the first command or shell line. */
function countPrompts(waiting: readonly QueuedSubmission[]): number {
  const end = waiting.findIndex(({ kind }) => kind !== 'prompt');
  return end === -1 ? waiting.length : end;
}

/** As they were typed. */
export function toText(submissions: readonly QueuedSubmission[]): string {
  return submissions.map(({ kind, text }) => (kind === 'shell' ? `!${text}` : text)).join('\n\n');
}
