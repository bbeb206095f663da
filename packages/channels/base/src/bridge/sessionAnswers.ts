import type { EventEmitter } from 'node:events';
import { AnswerText, readAnswerPiece } from './answerText.ts';
import type { AgentCommand, ChannelBridgeEvents } from './channelBridge.ts';

/** What one session says, sorted into answers, words that nobody has asked for, and the rest. */
export class SessionAnswers {
  /** The commands that the agent has offered last. */
  commands: readonly AgentCommand[] = [];
  private noteOffer = () => {};
  private readonly firstOffer = new Promise<void>(resolve => {
    this.noteOffer = resolve;
  });
  private readonly sessionId: string;
  private readonly bridge: Pick<EventEmitter<ChannelBridgeEvents>, 'emit'>;
  private readonly answer = new AnswerText();
  private readonly unasked = new AnswerText();
  /** By the task that it speaks of. */
  private readonly background = new Map<string, readonly string[]>();

  constructor(sessionId: string, bridge: Pick<EventEmitter<ChannelBridgeEvents>, 'emit'>) {
    this.sessionId = sessionId;
    this.bridge = bridge;
  }

  /** What was said to a prompt of ours since it was taken last. */
  take(): string {
    return this.answer.take();
  }

  /** `isPrompted`: a prompt of ours runs. */
  follow(update: unknown, isPrompted: boolean): void {
    const { sessionId, bridge, background } = this;
    const piece = readAnswerPiece(update);
    switch (piece?.kind) {
      case 'text':
        if (isPrompted) {
          const { added, isNext } = this.answer.add(piece.text, piece.messageId);
          bridge.emit('textChunk', sessionId, added, isNext);
        } else this.unasked.add(piece.text, piece.messageId);
        break;
      case 'background': {
        const texts = [...(background.get(piece.taskId) ?? []), piece.text];
        if (piece.isComplete) {
          background.delete(piece.taskId);
          bridge.emit('backgroundResponse', sessionId, texts.join('\n\n'));
        } else background.set(piece.taskId, texts);
        break;
      }
      case 'tool-call':
        bridge.emit('toolCall', { sessionId, ...piece.call });
        break;
      case 'commands':
        this.offer(piece.commands);
        break;
    }
  }

  offer(commands: readonly AgentCommand[]): void {
    this.commands = commands;
    this.noteOffer();
  }

  /** It does so a moment after the session has begun. */
  waitForCommands(): Promise<void> {
    return this.firstOffer;
  }

  /** A turn that no client has asked for is over. */
  endUnasked(): void {
    const text = this.unasked.take();
    if (text) this.bridge.emit('backgroundResponse', this.sessionId, text);
  }
}
