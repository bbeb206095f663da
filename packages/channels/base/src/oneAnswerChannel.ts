import { ChannelBase } from './channelBase.ts';
import { LastResponse } from './replies/lastResponse.ts';
import type { OutputSegment } from './replies/outputSegment.ts';
import type { TaskLifecycleEvent } from './replies/taskLifecycle.ts';

/** What is answered, and where. */
export type AnsweredTurn = Pick<
  OutputSegment,
  'sessionId' | 'target' | 'messageId' | 'sourceLabel'
>;

/**
 * For platforms on which each text stays for good, and many read it: a request has one turn, and the last response
 * of that is its answer. Remarks on the way are not published. Its adapters go on by themselves with requests that a
 * service had taken when it ended.
 */
export abstract class OneAnswerChannel extends ChannelBase {
  protected override readonly recoversTurns = true;
  /** What is gone on with belongs to a conversation. */
  override readonly keepsConversations = true;
  private readonly responses = new LastResponse();

  protected abstract publishAnswer(turn: AnsweredTurn, text: string): Promise<void> | void;
  protected abstract onTurnStart(event: TaskLifecycleEvent): void;
  /** The answer is on its way, if there is one. */
  protected abstract onTurnEnd(event: TaskLifecycleEvent): void;

  override onResponseChunk({ sessionId }: OutputSegment, text: string, isNext: boolean): void {
    this.responses.add(sessionId, text, isNext);
  }

  override async onResponseBoundary({ sessionId }: OutputSegment): Promise<void> {
    this.responses.endPart(sessionId);
  }

  override async onResponseComplete(segment: OutputSegment, text: string): Promise<void> {
    const answer = this.responses.take(segment.sessionId, text);
    if (answer) await this.publishAnswer(segment, answer);
  }

  override async onTaskLifecycle(event: TaskLifecycleEvent): Promise<void> {
    if (event.type === 'tool_call') return;
    if (event.type === 'started') return this.onTurnStart(event);
    // Said before a question after which nothing followed.
    const rest = this.responses.take(event.sessionId, '');
    if (event.type === 'completed' && rest) await this.publishAnswer(event, rest);
    this.onTurnEnd(event);
  }
}

/** So often the agent begins with a request. Then its writer learns that it has failed. */
export const MAX_TURN_STARTS = 3;

/** For the agent, when it begins with a request once more. */
export const INTERRUPTION_NOTE =
  'You were interrupted while you worked on this. Look at what is done already, and go on from there.';

const MINUTE_MS = 60_000;
/** Between the tries to publish an answer: after a day it is given up. */
export const PUBLISHING_WAITS_MS: readonly number[] = [1, 5, 15, ...Array<number>(24).fill(60)].map(
  minutes => minutes * MINUTE_MS,
);
