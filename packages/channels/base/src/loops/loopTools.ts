import { nextFireTime } from '@tarn-code/core/scheduling/cronExpression';
import type { SessionRouter } from '../routing/sessionRouter.ts';
import type { SessionTarget } from '../routing/sessionTarget.ts';
import { getNextFireTime } from './channelLoopScheduler.ts';
import type { ChannelLoopStore } from './channelLoopStore.ts';
import type { ChannelLoop } from './loopRecord.ts';

export interface LoopToolsOptions {
  store: ChannelLoopStore;
  router: Pick<SessionRouter, 'getTarget'>;
  /** For whom the agent works in a session, when several people share it. */
  findSpeaker: (sessionId: string) => SessionTarget | undefined;
  getCwd: (channelName: string) => string;
}

export interface LoopCreateInput {
  cron: string;
  prompt: string;
  recurring?: boolean;
}

/** What the agent can do with the loops of the chat in which it is. Fails with a sentence for the model. */
export class LoopTools {
  private readonly options: LoopToolsOptions;

  constructor(options: LoopToolsOptions) {
    this.options = options;
  }

  async create(sessionId: string, input: LoopCreateInput): Promise<string> {
    const { cron, prompt, recurring = true } = input;
    const target = this.getTarget(sessionId);
    nextFireTime(cron, new Date());
    const { store, getCwd } = this.options;
    if (this.listOf(target).filter(({ enabled }) => enabled).length >= MAX_ENABLED_LOOPS) {
      throw new Error(`This chat has ${MAX_ENABLED_LOOPS} loops already. Cancel one first.`);
    }
    const { channelName, senderId } = target;
    const cwd = getCwd(channelName);
    const createdBy = senderId;
    const loop = await store.create({
      channelName,
      target,
      cwd,
      cron,
      prompt,
      recurring,
      createdBy,
    });
    return `Loop ${loop.id}. Next: ${describeNextTime(loop)}.`;
  }

  list(sessionId: string): string {
    const lines = this.listOf(this.getTarget(sessionId)).map(loop =>
      [
        loop.id,
        loop.cron,
        loop.enabled ? 'enabled' : 'disabled',
        `last=${loop.lastStatus ?? 'never'}`,
        `next=${loop.enabled ? describeNextTime(loop) : 'never'}`,
        `runs=${loop.runCount ?? 0}`,
        loop.prompt,
      ].join(' '),
    );
    return lines.join('\n') || 'No loops.';
  }

  async cancel(sessionId: string, id: string): Promise<string> {
    const loop = this.listOf(this.getTarget(sessionId)).find(each => each.id === id);
    if (!loop) throw new Error(`No loop ${id}.`);
    await this.options.store.update(id, { enabled: false });
    return `Cancelled loop ${id}.`;
  }

  private getTarget(sessionId: string): SessionTarget {
    const { findSpeaker, router } = this.options;
    const target = findSpeaker(sessionId) ?? router.getTarget(sessionId);
    if (!target) throw new Error('No channel target is bound to this session.');
    return target;
  }

  private listOf({ channelName, chatId, threadId }: SessionTarget): ChannelLoop[] {
    return this.options.store
      .list()
      .filter(
        ({ target }) =>
          target.channelName === channelName &&
          target.chatId === chatId &&
          target.threadId === threadId,
      );
  }
}

function describeNextTime(loop: ChannelLoop): string {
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

const MAX_ENABLED_LOOPS = 20;
