import { NOTIFY_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import type { InboxEntry } from '@tarn-code/core/engine/conversation/inbox';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { Session } from '../acpSession.ts';
import { formatError } from '../formatError.ts';
import { runTurn } from '../turnRun.ts';

/** Runs the turns that nobody has typed: for results, schedules and the goal. Never beside another. */
export class AutomaticTurns {
  private readonly session: Session;
  private readonly life = new AbortController();
  private isStarting = false;
  private isFollowing = false;
  /** Something has come while the last look was ending. */
  private wantsAnotherLook = false;

  constructor(session: Session) {
    this.session = session;
  }

  get signal(): AbortSignal {
    return this.life.signal;
  }

  follow(): void {
    const { conversation, config } = this.session;
    this.isFollowing = true;
    const unsubscribe = conversation.inbox.subscribe(() => this.start());
    config.addOwnedResource({ name: 'automatic turns', release: unsubscribe });
    this.start();
  }

  stop(): void {
    this.life.abort();
  }

  /** Whenever something may have come, or the session may have become free. */
  start(): void {
    if (!this.isFollowing || this.signal.aborted) return;
    this.wantsAnotherLook = this.isStarting;
    if (this.isStarting) return;
    this.isStarting = true;
    this.session
      .run(() => this.work())
      .catch(error => logger.warn(`An automatic turn has failed: ${formatError(error)}`))
      .finally(() => {
        this.isStarting = false;
        if (this.wantsAnotherLook) this.start();
      });
  }

  private async work(): Promise<void> {
    const { gates, conversation } = this.session;
    while (!this.signal.aborted && !gates.isClosing() && !gates.hasActiveTurn()) {
      await this.session.assertCanStartTurn();
      if (gates.hasActiveTurn()) return;
      const news = conversation.inbox.takeForNextTurn();
      if (news.length === 0) return;
      await this.runNews(news);
    }
  }

  private async runNews(news: readonly InboxEntry[]): Promise<void> {
    const { session } = this;
    const controller = new AbortController();
    const signal = AbortSignal.any([controller.signal, this.signal]);
    const promptId = session.conversation.nextPromptId();
    for (const { displayText } of news)
      await session.messages.emitMessage(displayText, 'assistant');
    const { stopReason } = await session.gates.runTurn('automatic', controller, () =>
      runTurn(session, { ...{ signal, promptId, kind: 'automatic', parts: [], news } }),
    );
    const isGoal = news.some(({ kind }) => kind === 'goal');
    session.client.notify(NOTIFY_METHODS.endTurn, {
      ...{ sessionId: session.id, reason: stopReason },
      source: isGoal ? 'goal' : 'background_notification',
      ...(isGoal && { promptId }),
    });
  }
}

const logger = createDebugLogger('ACP');
