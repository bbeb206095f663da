import { NOTIFY_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import type { InboxEntry } from '@tarn-code/core/engine/conversation/inbox';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { Session } from '../acpSession.ts';
import { formatError } from '../formatError.ts';
import type { TurnKindOfSession } from '../sessionGates.ts';
import { isTaskNews } from './backgroundNotifications.ts';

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
    const { gates, conversation, continuation } = this.session;
    while (!this.signal.aborted && !gates.isClosing() && !gates.isTaken()) {
      await this.session.assertCanStartTurn();
      if (gates.isTaken() || continuation.isHeldBack) return;
      const news = conversation.inbox.takeForNextTurn();
      const [first] = news;
      if (!first) return;
      const controller = new AbortController();
      await gates.runTurn(getTurnKind(first), controller, () =>
        this.runNews(first, news, controller.signal),
      );
    }
  }

  private async runNews(
    first: InboxEntry,
    news: readonly InboxEntry[],
    cancelled: AbortSignal,
  ): Promise<void> {
    const { id, client, conversation, continuation, notifications, messages } = this.session;
    const signal = AbortSignal.any([cancelled, this.signal]);
    const promptId = conversation.nextPromptId();
    continuation.prepareAutomaticTurn(news);
    for (const entry of news) {
      if (isTaskNews(entry)) await notifications.show(entry);
      else if (entry.kind !== 'goal') await messages.emitMessage(entry.displayText, 'assistant');
    }
    const tellAnswer = (text: string, turnComplete: boolean) =>
      notifications.tellAnswer(first, text, { turnId: promptId, turnComplete });
    const { stopReason } = await continuation.run(
      { signal, promptId, kind: 'automatic', parts: [], news },
      isTaskNews(first) ? { tellAnswer } : {},
    );
    const isGoal = first.kind === 'goal';
    client.notify(NOTIFY_METHODS.endTurn, {
      ...{ sessionId: id, reason: stopReason },
      source: isGoal ? 'goal' : 'background_notification',
      ...(isGoal && { promptId }),
    });
  }
}

function getTurnKind({ kind }: InboxEntry): TurnKindOfSession {
  if (kind === 'goal') return 'goal';
  return kind === 'schedule' ? 'cron' : 'notification';
}

const logger = createDebugLogger('ACP');
