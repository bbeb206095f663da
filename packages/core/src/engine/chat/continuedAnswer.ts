import type { Content, Part } from '../content/contentTypes.ts';
import { ContinuationText } from './continuationText.ts';
import type { LlmChat } from './llmChat.ts';
import {
  appendRecoveryContinuationParts,
  buildRecoveryMessageFromText,
  OUTPUT_RECOVERY_MESSAGE,
} from './outputRecovery.ts';

/**
 * An answer that was cut at the output limit, with the pieces that continue it. In the history they are
 * one turn, and what asks for the rest stands there only until the next piece has come.
 */
export class ContinuedAnswer {
  /** In the history. */
  turn: Content;
  private readonly chat: LlmChat;
  private prompt: Content | undefined;
  private text = new ContinuationText('');

  constructor(chat: LlmChat, parts: Part[]) {
    this.chat = chat;
    this.turn = { role: 'model', parts };
    chat.history.push(this.turn);
  }

  get parts(): Part[] {
    return this.turn.parts ?? [];
  }

  askForRest(): void {
    const earlier = this.parts.findLast(part => part.text !== undefined && !part.thought)?.text;
    const message = buildRecoveryMessageFromText(OUTPUT_RECOVERY_MESSAGE, earlier ?? '');
    this.prompt = { role: 'user', parts: [{ text: message }] };
    this.chat.history.push(this.prompt);
    this.text = new ContinuationText(earlier ?? '');
  }

  /** What is new in a piece of the continuation, as far as that can be told already. */
  filterRepetition(part: Part): Part[] {
    const { text } = this;
    if (text.isDecided) return [part];
    if (part.text === undefined || part.thought) {
      const rest = text.end();
      return rest ? [{ text: rest }, part] : [part];
    }
    // A signature ends the run of text that is compared.
    const isEnd = part.thoughtSignature !== undefined;
    const fresh = text.push(part.text) + (isEnd ? text.end() : '');
    return fresh || isEnd ? [{ ...part, text: fresh }] : [];
  }

  /** What was held back because it might have been a repetition. */
  takeHeldText(): string {
    return this.text.end();
  }

  /** Whether something new of the last piece has been let through. */
  get isShown(): boolean {
    return this.text.isDecided;
  }

  /** Makes one turn of both pieces at once, so that the next piece is compared with the whole text. */
  join(parts: Part[]): void {
    const isAwaited = this.chat.history.at(-1) === this.prompt;
    this.takeOut(this.prompt);
    const { history } = this.chat;
    const place = history.lastIndexOf(this.turn);
    if (parts.length === 0 || !isAwaited || place < 0) return;
    this.turn = { ...this.turn, parts: appendRecoveryContinuationParts(this.parts, parts) };
    history[place] = this.turn;
  }

  /** For an answer that begins anew. */
  remove(): void {
    this.takeOut(this.prompt);
    this.takeOut(this.turn);
  }

  private takeOut(entry: Content | undefined): void {
    const { history } = this.chat;
    const place = entry ? history.lastIndexOf(entry) : -1;
    if (place >= 0) history.splice(place, 1);
  }
}
