/*
 * Subscribes to the events of one agent bridge and hands them to the chat channels. Most events
 * carry a session id, which the router turns into a target whose channel name picks the channel;
 * the end of a permission request goes to all channels instead, and a session's death is only
 * logged. No state is kept here. Asynchronous work is not awaited, so its failures end in the log,
 * and a permission request that cannot be delivered is cancelled at the bridge.
 */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import type { ChannelBase } from '../channelBase.ts';
import type { SessionRouter } from '../routing/sessionRouter.ts';
import type { ChannelBridge } from './channelBridge.ts';

type Channels = ReadonlyMap<string, ChannelBase>;

/** What the agent says reaches the channel whose chat has the session. To be called for each new bridge. */
export function registerRelays(
  bridge: ChannelBridge,
  router: SessionRouter,
  channels: Channels,
): void {
  // Looked up anew for each event, so a changed route counts at once. Where no channel is found,
  // the optional calls below drop the event without a word.
  const findChannel = (sessionId: string) =>
    channels.get(router.getTarget(sessionId)?.channelName ?? '');
  bridge.on('textChunk', (sessionId, text, isNext) =>
    findChannel(sessionId)?.addAnswerText(sessionId, text, isNext),
  );
  bridge.on('responseBoundary', sessionId => findChannel(sessionId)?.endAnswerPart(sessionId));
  bridge.on('toolCall', event => findChannel(event.sessionId)?.dispatchToolCall(event));
  bridge.on('sessionDied', ({ sessionId, reason }) => {
    const id = sanitizeLogText(sessionId, 128);
    const why = reason ? ` (${sanitizeLogText(reason, 512)})` : '';
    log(`Session ${id} died${why}, updating routing state`);
  });
  registerBackgroundResponseRelay(bridge, router, channels);
  registerPermissionRelay(bridge, router, channels);
  registerPermissionEndRelay(bridge, channels);
}

function registerBackgroundResponseRelay(
  bridge: ChannelBridge,
  router: SessionRouter,
  channels: Channels,
): void {
  bridge.on('backgroundResponse', (sessionId, text) => {
    const id = sanitizeLogText(sessionId, 128);
    const target = router.getTarget(sessionId);
    if (!target) return log(`No route for background response from session ${id}`);
    const channel = channels.get(target.channelName);
    if (!channel) {
      const name = sanitizeLogText(target.channelName, 64);
      return log(`No channel "${name}" for background response from session ${id}`);
    }
    // The emitter ignores what a listener returns, so a rejection has to be caught here or it
    // would stay unhandled.
    channel.dispatchBackgroundResponse(sessionId, text).catch(error => {
      log(`Background response relay failed for session ${id}: ${describeForLog(error)}`);
    });
  });
}

/** A question that no chat can answer must not keep the agent waiting. */
function registerPermissionRelay(
  bridge: ChannelBridge,
  router: SessionRouter,
  channels: Channels,
): void {
  bridge.on('permissionRequest', event => {
    const id = sanitizeLogText(event.sessionId, 128);
    const requestId = sanitizeLogText(event.requestId, 128);
    // Three cases end here: no route, no channel of that name, and a channel that failed to ask.
    const cancel = () => cancelPermissionRequest(bridge, event.requestId);
    const target = router.getTarget(event.sessionId);
    if (!target) {
      log(`No route for session ${id}; cancelling permission ${requestId}`);
      return cancel();
    }
    const channel = channels.get(target.channelName);
    if (!channel) {
      const name = sanitizeLogText(target.channelName, 64);
      log(`No channel "${name}" for session ${id}; cancelling permission ${requestId}`);
      return cancel();
    }
    channel.dispatchPermissionRequest(event).catch(error => {
      log(`Permission relay failed for ${requestId}: ${describeForLog(error)}`);
      cancel();
    });
  });
}

/**
 * Needs no router: the channel that holds no such question ignores the event, and a route that is
 * gone by now does no harm.
 */
function registerPermissionEndRelay(bridge: ChannelBridge, channels: Channels): void {
  bridge.on('permissionResolved', event => {
    for (const channel of channels.values()) {
      channel
        .dispatchPermissionResolved(event)
        .catch(error => log(`The end of a question was not told: ${describeForLog(error)}`));
    }
  });
}

/**
 * Its callers don't wait for it, so it catches its own failure.
 */
function cancelPermissionRequest(bridge: ChannelBridge, requestId: string): void {
  bridge.respondToPermission(requestId, { outcome: { outcome: 'cancelled' } }).catch(error => {
    const id = sanitizeLogText(requestId, 128);
    log(`Permission cancellation failed for ${id}: ${describeForLog(error)}`);
  });
}

function describeForLog(error: unknown): string {
  return sanitizeLogText(getErrorMessage(error), 512);
}

function log(text: string): void {
  writeStderrLineSafe(`[Channel] ${text}`);
}
