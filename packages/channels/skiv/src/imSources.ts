import { type ChannelConfig, findGroupConfig } from '@tarn-code/channel-base/config/channelConfig';
import { delay } from '@tarn-code/core/utils/async/skippableDelay';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import { SkivEventProcessError } from './client/eventProcess.ts';
import type { SkivImMessage, SkivImSource } from './client/imEvents.ts';
import type { SkivClient } from './client/skivClient.ts';

type GroupSettings = Pick<ChannelConfig, 'groups' | 'groupPolicy'>;

/** What has to be followed. Direct messages also tell of comments in documents. */
export function listImSources({ groups, groupPolicy }: GroupSettings): SkivImSource[] {
  if (groupPolicy === 'disabled') return [{ kind: 'direct' }];
  const open = Object.keys(groups).filter(id => groups[id]?.requireMention === false);
  const heard: SkivImSource[] = open.includes('*')
    ? [{ kind: 'group-all' }]
    : open.map(conversationId => ({ kind: 'group', conversationId }));
  return [{ kind: 'direct' }, { kind: 'at' }, ...heard];
}

/** It tells of all that is said in a group, also when nobody calls the agent. */
export function isForWholeGroup({ kind }: SkivImSource): boolean {
  return kind === 'group' || kind === 'group-all';
}

/** Whether the members talk to each other. A mention comes by another source. */
export function shouldFilterImMessage(
  source: SkivImSource,
  { conversationId }: SkivImMessage,
  config: GroupSettings,
  isKnownGroup: (id: string) => boolean,
): boolean {
  if (!isForWholeGroup(source)) return false;
  const isHeard = findGroupConfig(config, conversationId)?.requireMention === false;
  return !isHeard || (config.groupPolicy === 'pairing' && !isKnownGroup(conversationId));
}

export interface SourceFollower {
  client: Pick<SkivClient, 'subscribeToIm'>;
  signal: AbortSignal;
  onMessage: (message: SkivImMessage) => Promise<void>;
  log: (text: string) => void;
  /** With nothing when the source is well again. */
  reportProblem: (text?: string) => void;
}

/** Keeps the event process of a source running until the signal ends it, or it has ended for good. Never fails. */
export async function followImSource(
  source: SkivImSource,
  { client, signal, onMessage, log, reportProblem }: SourceFollower,
): Promise<void> {
  const label = describeSource(source);
  let restarts = 0;
  while (!signal.aborted) {
    let lastError: SkivEventProcessError | undefined;
    const isWell = () => {
      if (restarts > 0) reportProblem();
      restarts = 0;
      lastError = undefined;
    };
    const subscription = client.subscribeToIm(
      source,
      message => {
        isWell();
        return onMessage(message);
      },
      error => {
        if (error instanceof SkivEventProcessError) lastError = error;
        log(`SKIV ${label} stream: ${getErrorMessage(error)}`);
      },
    );
    const stop = () => void subscription.stop();
    signal.addEventListener('abort', stop, { once: true });
    if (signal.aborted) stop();
    // One that fails at once is not well, however often it can be started.
    const settled = setTimeout(isWell, WELL_AFTER_MS).unref();
    await subscription.closed;
    clearTimeout(settled);
    signal.removeEventListener('abort', stop);
    if (signal.aborted) return;
    const error = lastError ?? new SkivEventProcessError('stream stopped');
    const reason = sanitizeLogText(error.message, 300);
    if (error.retryable === false) {
      const text = `SKIV ${label} stream is permanently unavailable; not restarting: ${reason}`;
      log(text);
      return reportProblem(text);
    }
    const waitMs = getRestartDelay(restarts++, error.retryAfterMs);
    log(`SKIV ${label} stream is degraded; retrying in ${waitMs}ms.`);
    reportProblem(`SKIV ${label} stream is degraded: ${reason}`);
    await delay(waitMs, signal).promise.catch(() => {});
  }
}

/** `wantedMs`: how long the platform wants to be left alone. */
export function getRestartDelay(restarts: number, wantedMs?: number): number {
  const firstMs = wantedMs || EVENT_RESTART_DELAY_MS;
  return Math.min(EVENT_RESTART_MAX_DELAY_MS, firstMs * 2 ** Math.min(restarts, 8));
}

function describeSource(source: SkivImSource): string {
  return source.kind === 'group'
    ? sanitizeLogText(`group ${source.conversationId}`, 120)
    : source.kind;
}

const EVENT_RESTART_DELAY_MS = 5_000;
const EVENT_RESTART_MAX_DELAY_MS = 5 * 60_000;
const WELL_AFTER_MS = 60_000;
