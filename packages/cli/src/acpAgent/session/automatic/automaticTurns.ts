/*
 * Turns entries that wait in the session's inbox into model turns while nothing else occupies the
 * session. Arrivals in the inbox, freed gates and finished prompts all lead to one entry point,
 * which does nothing until following has begun and nothing after the stop. A single loop then
 * checks the session, takes a batch of entries and runs it through the gates. Each batch is shown
 * to the client, answered through the stop continuation, and closed with an end-of-turn notice
 * whatever the outcome.
 */
import { NOTIFY_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import type { InboxEntry } from '@tarn-code/core/engine/conversation/inbox';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { Session } from '../acpSession.ts';
import { scheduleChannelDelivery } from '../daemon/channelDelivery.ts';
import { formatError } from '../formatError.ts';
import { takeTurnStart } from '../promptTurn.ts';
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
    // Entries may have been queued before the subscription, as resumed notifications are, and no
    // event would announce them.
    this.start();
  }

  /**
   * Final, since an aborted controller can't be reset. It also aborts a turn that is under way,
   * through the combined signal in runNews.
   */
  stop(): void {
    this.life.abort();
  }

  /** Whenever something may have come, or the session may have become free. */
  start(): void {
    if (!this.isFollowing || this.signal.aborted) return;
    // The first call clears the flag; a call during a look sets it. Otherwise an entry that
    // arrives after the loop's last check, but before isStarting is reset, would lie there until
    // something else calls start.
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
    // Asked anew after each wait, because a prompt may have come meanwhile. hasPrompt also covers
    // one that holds no gate yet.
    const isFree = () =>
      !this.signal.aborted && !gates.isClosing() && !gates.isTaken() && !this.session.hasPrompt();
    while (isFree() && conversation.inbox.hasNextTurn()) {
      // A refusal throws out of the loop and is logged in start. The entries have not been taken
      // yet, so they stay in the inbox.
      await this.session.assertCanStartTurn();
      const promptId = conversation.nextPromptId();
      if (!(await continuation.mayOpenTurn(promptId, this.signal)) || !isFree()) return;
      const news = conversation.inbox.takeForNextTurn();
      // The first entry decides the turn's kind, its reported source and the task that the answer
      // is attributed to, even when several are taken together.
      const [first] = news;
      if (!first) return;
      const controller = new AbortController();
      await gates.runTurn(getTurnKind(first), controller, () =>
        this.runNews(first, news, promptId, controller.signal),
      );
    }
  }

  private async runNews(
    first: InboxEntry,
    news: readonly InboxEntry[],
    promptId: string,
    cancelled: AbortSignal,
  ): Promise<void> {
    const { conversation, continuation, notifications, messages } = this.session;
    // Session.cancel aborts the turn's own controller, stop the one for all turns.
    const signal = AbortSignal.any([cancelled, this.signal]);
    // Also when nothing comes of it, or the client would wait for the end.
    let reason = 'cancelled';
    try {
      continuation.prepareAutomaticTurn(news);
      const droppedCount = conversation.inbox.takeDroppedCount();
      if (droppedCount > 0) await notifications.showDropped(droppedCount);
      for (const entry of news) {
        if (isTaskNews(entry)) await notifications.show(entry);
        else if (!NOT_SHOWN.includes(entry.kind)) {
          await messages.emitMessage(entry.displayText, 'assistant');
        }
      }
      const { stopReason, finalText } = await continuation.run(
        { signal, promptId, kind: 'automatic', parts: [], news },
        isTaskNews(first)
          ? { tellAnswer: (text, turn) => notifications.tellAnswer(first, text, turn) }
          : {},
      );
      reason = stopReason;
      if (stopReason === 'end_turn') this.deliver(first, finalText);
    } catch (error) {
      // Not thrown further, so the loop can go on with the next entries.
      logger.warn(`An automatic turn has failed: ${formatError(error)}`);
      await messages.emitNotice(getErrorMessage(error), 'turn_end');
    } finally {
      this.tellEnd(first, reason, promptId);
    }
  }

  /** The answer to a schedule, for somebody in a chat. */
  private deliver({ taskId, firedAt, delivery }: InboxEntry, text: string): void {
    if (!delivery || taskId === undefined || firedAt === undefined) return;
    const { target } = delivery;
    // Task "a" fired at 500 gives "a-500", so firings at different times have different ids.
    const submission = { deliveryId: `${taskId}-${firedAt}`, target };
    scheduleChannelDelivery(this.session, submission, text, { taskId, firedAt });
  }

  /** Clients show a turn as running until they hear of its end. */
  private tellEnd({ kind, taskId, firedAt }: InboxEntry, reason: string, promptId: string): void {
    const isGoal = kind === 'goal';
    const isScheduled = kind === 'schedule';
    this.session.client.notify(NOTIFY_METHODS.endTurn, {
      sessionId: this.session.id,
      reason,
      source: isGoal ? 'goal' : isScheduled ? 'schedule' : 'background_notification',
      ...(isScheduled && { taskId, firedAt }),
      ...(isGoal && { promptId }),
      _meta: takeTurnStart(this.session.config),
    });
  }
}

/** A goal has its card, and what the user has said stands there already. */
const NOT_SHOWN: readonly string[] = ['goal', 'prompt'];

/**
 * The gates know a schedule as 'cron', while the client is told 'schedule'.
 */
function getTurnKind({ kind }: InboxEntry): TurnKindOfSession {
  if (kind === 'goal') return 'goal';
  return kind === 'schedule' ? 'cron' : 'notification';
}

const logger = createDebugLogger('ACP');
