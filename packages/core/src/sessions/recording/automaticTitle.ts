/*
 * Counts the answers of a session and, at the second, sends the latest prompt text to a proposer
 * in the background. The host is asked before and after the wait whether it still wants a title,
 * and a failure leaves only a debug line.
 */
import { createDebugLogger } from '../../log/debugLogger.ts';

export type TitleProposer = (request: {
  /** As the user wrote it. */
  lastPrompt: string | undefined;
  signal: AbortSignal;
}) => Promise<string | undefined>;

export interface TitleHost {
  /** It has no title yet, and can be given one. */
  wantsTitle(): boolean;
  giveTitle(title: string): Promise<unknown>;
}

/** Gives a session a title after its second answer, unless it has one. */
export class AutomaticTitle {
  private readonly propose: TitleProposer | undefined;
  private readonly host: TitleHost;
  private lastPrompt: string | undefined;
  private answerCount = 0;
  private controller: AbortController | undefined;

  constructor(propose: TitleProposer | undefined, host: TitleHost) {
    this.propose = propose;
    this.host = host;
  }

  notePrompt(displayText: string | undefined): void {
    // A prompt without a display text leaves the previous one in place.
    this.lastPrompt = displayText ?? this.lastPrompt;
  }

  noteAnswer(): void {
    this.answerCount++;
    // Equality, so a third answer does not ask again if the second brought nothing.
    if (this.answerCount === ANSWERS_BEFORE_TITLE) void this.findTitle();
  }

  abort(): void {
    this.controller?.abort();
  }

  private async findTitle(): Promise<void> {
    if (!this.propose || !this.host.wantsTitle()) return;
    const controller = new AbortController();
    this.controller = controller;
    try {
      const { signal } = controller;
      const title = await this.propose({ lastPrompt: this.lastPrompt, signal });
      // During the wait the session may have ended or got a title by other means.
      if (title && !signal.aborted && this.host.wantsTitle()) await this.host.giveTitle(title);
    } catch (error) {
      logger.debug('No title could be made:', error);
    } finally {
      this.controller = undefined;
    }
  }
}

const ANSWERS_BEFORE_TITLE = 2;
const logger = createDebugLogger('CHAT_RECORDING');
