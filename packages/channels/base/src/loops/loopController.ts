/*
 * Creates, lists and cancels loops on behalf of one chat, and words the replies. A chat is the
 * channel, chat and thread of a target; `list` filters the store by these, and `find`, `cancel`
 * and the limit in `create` build on it. The functions below turn a loop into text and work out
 * its next time, which the scheduler uses as well.
 */
import { nextFireTime } from '@tarn-code/core/scheduling/cronExpression';
import { truncateCodePoints } from '@tarn-code/core/utils/text/formatters';
import type { SessionTarget } from '../routing/sessionTarget.ts';
import { sanitizeQuotedText } from '../text/guards.ts';
import type { ChannelLoopStore } from './channelLoopStore.ts';
import type { ChannelLoop } from './loopRecord.ts';

export interface LoopInput {
  cron: string;
  prompt: string;
  recurring?: boolean;
}

/** The loops of each chat. Members and the agent change them in the same way. */
export class LoopController {
  private readonly store: ChannelLoopStore;
  private readonly getCwd: (channelName: string) => string;

  constructor(store: ChannelLoopStore, getCwd: (channelName: string) => string) {
    this.store = store;
    this.getCwd = getCwd;
  }

  /** Gives the reply. Fails with a sentence when there can't be such a loop. */
  async create(target: SessionTarget, input: LoopInput): Promise<string> {
    const { cron, prompt, recurring = true } = input;
    // Called for its error alone: a cron that can't be read fails here, before anything is stored.
    nextFireTime(cron, new Date());
    // Cancelled and finished loops stay on the list but don't count. With 19 enabled another can
    // be made, with 20 it can't.
    if (this.list(target).filter(({ enabled }) => enabled).length >= MAX_ENABLED_LOOPS) {
      throw new Error(`This chat has ${MAX_ENABLED_LOOPS} loops already. Cancel one first.`);
    }
    // The task name is left out of the stored target. The rest, such as chat and thread, stays in
    // `place`.
    const { channelName, senderId, taskName: _ofMember, ...place } = target;
    const loop = await this.store.create({
      channelName,
      target: { channelName, senderId, ...place },
      cwd: this.getCwd(channelName),
      cron: cron.trim(),
      prompt,
      label: makeLabel(prompt),
      recurring,
      createdBy: senderId,
    });
    return `Loop ${loop.id}. Next: ${formatNextFireTime(loop)}.`;
  }

  list({ channelName, chatId, threadId }: SessionTarget): ChannelLoop[] {
    return this.store
      .list()
      .filter(
        ({ target }) =>
          target.channelName === channelName &&
          target.chatId === chatId &&
          target.threadId === threadId,
      );
  }

  find(target: SessionTarget, id: string): ChannelLoop | undefined {
    return this.list(target).find(loop => loop.id === id);
  }

  /** It stays on the list. */
  async cancel(target: SessionTarget, id: string): Promise<string> {
    // The store would change a loop of whatever chat and is silent about unknown ids. Looking in
    // this chat's list first keeps members from cancelling loops of another one.
    if (!this.find(target, id)) throw new Error(`No loop ${id}.`);
    await this.store.update(id, { enabled: false });
    return `Cancelled loop ${id}.`;
  }
}

export function formatLoopListLine(loop: ChannelLoop): string {
  return [
    loop.id,
    loop.cron,
    loop.enabled ? 'enabled' : 'disabled',
    `last=${lastLoopStatus(loop)}`,
    `next=${formatNextFireTime(loop)}`,
    `runs=${loop.runCount ?? 0}`,
    ...(loop.label ? [loop.label] : []),
  ].join(' ');
}

export function lastLoopStatus({ lastStatus }: ChannelLoop): string {
  return lastStatus ?? 'never';
}

/** "Friday 25 December at 09:00 (Europe/Berlin)" */
export function formatNextFireTime(loop: ChannelLoop): string {
  // This comes before the cron is looked at, as a loop that is switched off has no next time even
  // if its cron would give one.
  if (!loop.enabled) return 'never';
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
  const time = getNextFireTime(loop).toLocaleString('en-GB', {
    weekday: 'long',
    day: 'numeric',
    month: 'long',
    hour: '2-digit',
    minute: '2-digit',
  });
  return `${time} (${timeZone})`;
}

/**
 * A loop made at 08:30 with "0 9 * * *" is due at 09:00 that day. Once it has fired at 09:00:20,
 * the count starts there and gives 09:00 of the next day.
 */
export function getNextFireTime({ cron, lastFiredAt, createdAt }: ChannelLoop): Date {
  return nextFireTime(cron, new Date(lastFiredAt ?? createdAt));
}

/** So that a list says what each of them is for. */
function makeLabel(prompt: string): string {
  const line = sanitizeQuotedText(prompt, 200);
  // A line of 61 letters becomes 59 and the ellipsis, 60 in all; one of 60 stays as it is.
  return line.length > 60 ? `${truncateCodePoints(line, 59)}…` : line;
}

const MAX_ENABLED_LOOPS = 20;
