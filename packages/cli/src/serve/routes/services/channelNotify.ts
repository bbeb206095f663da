import type { WorkerDelivery } from '../../../channels/worker/workerMessages.ts';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { normalizeChannelDelivery, parseChannelDelivery } from '../../channels/channelDelivery.ts';
import { ChannelDeliveryError } from '../../channels/channelErrors.ts';
import { channelWorkers } from '../../channels/channelWorkers.ts';
import type { ParsedBody } from '../../http/requestParsing.ts';
import { onWorkspace } from '../onWorkspace.ts';

/** A program sends a text to a chat. Answered when the chat has it. */
export function registerChannelNotify(routes: ServeRoutes): void {
  const options = { isStrict: true, needsTrust: true };
  onWorkspace(routes, 'post', '/channel/notify', options, async ({ runtime, body }) => {
    const delivery = parseNotifyBody(body);
    const { manager } = channelWorkers(routes.daemon);
    if (!manager) throw new ChannelDeliveryError('channel_worker_unavailable');
    await manager.deliverChannelMessage(delivery, runtime.workspaceCwd);
    return { deliveryId: delivery.deliveryId };
  });
}

function parseNotifyBody({ text, delivery, ...others }: ParsedBody): WorkerDelivery {
  if (Object.keys(others).length > 0) {
    throw new ChannelDeliveryError('channel_delivery_invalid', 'Invalid channel notification.');
  }
  return normalizeChannelDelivery(parseChannelDelivery(delivery), text);
}
