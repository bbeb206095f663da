import type { ChannelEnvelope } from './inbound/envelope.ts';
import type { AskedMember } from './permissions/pendingPermissions.ts';
import type { PermissionPresentation, UserInputPresentation } from './permissions/presentations.ts';
import type { OutputSegment } from './replies/outputSegment.ts';
import type { TaskLifecycleEvent } from './replies/taskLifecycle.ts';
import type { SessionTarget } from './routing/sessionTarget.ts';

/**
 * What an adapter does for its platform. It has to write `connect`, `disconnect` and `sendThreadMessage`. With
 * them alone the whole channel works; the other methods make use of what a platform can do beyond that.
 */
export abstract class ChannelAdapter {
  /** Gives the name by which the bot is known on its platform. From then on messages come. */
  abstract connect(signal: AbortSignal): Promise<string>;
  abstract disconnect(): Promise<void>;
  /** The label says whose task the text belongs to. It stands before each part of a long one. */
  abstract sendThreadMessage(
    chatId: string,
    threadId: string | undefined,
    text: string,
    sourceLabel?: string,
  ): Promise<void>;

  /** Words of the channel itself. They are no Markdown. */
  sendPlainMessage(chatId: string, threadId: string | undefined, text: string): Promise<void> {
    return this.sendThreadMessage(chatId, threadId, text);
  }

  startTyping(_chatId: string, _sessionId: string, _threadId?: string): void {}
  stopTyping(_chatId: string, _sessionId: string): void {}

  /**
   * More of an answer, for platforms that show it while it grows. The agent says several things in one turn:
   * with `isNext` the next of them begins.
   */
  onResponseChunk(_segment: OutputSegment, _text: string, _isNext: boolean): void {}

  /** All that was said before a question of the agent. */
  onResponseBoundary(segment: OutputSegment, text: string): Promise<void> {
    return this.sendSegment(segment, text);
  }

  /** All that was said since the last question. */
  onResponseComplete(segment: OutputSegment, text: string): Promise<void> {
    return this.sendSegment(segment, text);
  }

  /** For reactions and cards that show how the work goes. */
  onTaskLifecycle(_event: TaskLifecycleEvent): void | Promise<void> {}

  /** Whether the platform lets a bot write first, and to this chat. */
  supportsProactiveSend(): boolean {
    return true;
  }
  supportsProactiveTarget(_target: SessionTarget): boolean {
    return true;
  }

  /** What nobody has just asked for: the answer of a loop, the end of work in the background. */
  pushProactive(target: SessionTarget, text: string, sourceLabel?: string): Promise<void> {
    return this.sendThreadMessage(target.chatId, target.threadId, text, sourceLabel);
  }

  /** How many characters a member can be asked to read before he allows something. */
  readonly longestQuestion: number = 12_000;

  /**
   * A message that wants an answer of this member. Fails with a `QuestionHeldError` when it can arrive only
   * after his next message.
   */
  sendQuestion(member: AskedMember, text: string): Promise<void> {
    const { chatId, threadId, sourceLabel } = member;
    return this.sendThreadMessage(chatId, threadId, text, sourceLabel);
  }

  /** With buttons, where the platform has some. */
  presentPermission({ member, text, hint }: PermissionPresentation): Promise<void> {
    return this.sendQuestion(member, `${text}\n${hint}`);
  }

  /** True when the adapter asks by a form. Else each question becomes a message. */
  async presentUserInputRequest(_presentation: UserInputPresentation): Promise<boolean> {
    return false;
  }

  /** True when conversations go on after an orderly end of the service, too. */
  readonly keepsConversations: boolean = false;

  /**
   * True when the adapter itself goes on with messages that a service had taken when it ended. Then their
   * chats aren't told of the interruption.
   */
  protected readonly recoversTurns: boolean = false;

  /** Nothing more will be said to the message: it was answered, withdrawn, or has failed and its chat knows. */
  protected onMessageSettled(_envelope: ChannelEnvelope): void {}

  /** The message could not be answered. */
  tellFailure(envelope: ChannelEnvelope, text: string): Promise<void> {
    return this.sendPlainMessage(envelope.chatId, envelope.threadId, text);
  }

  /** What the agent should know of the platform. */
  protected defaultInstructions(): string | undefined {
    return undefined;
  }

  private sendSegment(segment: OutputSegment, text: string): Promise<void> {
    const { target, sourceLabel, messageId } = segment;
    if (messageId === undefined) return this.pushProactive(target, text, sourceLabel);
    return this.sendThreadMessage(target.chatId, target.threadId, text, sourceLabel);
  }
}
