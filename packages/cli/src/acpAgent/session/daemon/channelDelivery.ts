/*
 * Reads from a prompt's metadata where its answer has to be delivered, and later submits the
 * answer's text to the client for that. Parsing gives either a complete delivery or undefined, so
 * the submitting step can spread it into the request without checking its fields again. The
 * request starts on a later timer tick, and its failure ends in a log line, not at the caller.
 */
import { SERVE_CONTROL_EXT_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import { DAEMON_META_KEYS } from '@tarn-code/acp-bridge/protocol/metaKeys';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { Session } from '../acpSession.ts';

export interface PromptChannelDelivery {
  deliveryId: string;
  target: { channelName: string; type: 'user' | 'chat'; id: string };
}

/** The chat that gets the answer to a prompt. Anything odd counts as none. */
export function parsePromptChannelDelivery(request: {
  _meta?: unknown;
}): PromptChannelDelivery | undefined {
  const given = readMember(request._meta, DAEMON_META_KEYS.channelDelivery);
  const target = readMember(given, 'target');
  const deliveryId = readText(given, 'deliveryId');
  const channelName = readText(target, 'channelName');
  const id = readText(target, 'id');
  // Searching the two literals also narrows the type; any other text finds nothing and is rejected
  // below.
  const type = (['user', 'chat'] as const).find(each => each === readText(target, 'type'));
  if (!deliveryId || !channelName || !id || !type) return undefined;
  return { deliveryId, target: { channelName, type, id } };
}

/**
 * Right after the turn, which does not wait for it. The daemon reports itself what has become of the
 * delivery.
 */
export function scheduleChannelDelivery(
  { client, id: callerSessionId }: Session,
  delivery: PromptChannelDelivery,
  text: string,
  source: { promptId?: string | undefined } | { taskId: string; firedAt: number },
): void {
  const method = SERVE_CONTROL_EXT_METHODS.channelDelivery;
  if (!text || !client.offers(method)) return;
  const submit = () =>
    client
      .request(method, { callerSessionId, ...delivery, text, ...source })
      .catch(error => logger.warn(`Channel delivery submission failed: ${getErrorMessage(error)}`));
  // `unref` keeps the timer from holding the process open just for this.
  setTimeout(submit).unref();
}

const logger = createDebugLogger('ACP');
