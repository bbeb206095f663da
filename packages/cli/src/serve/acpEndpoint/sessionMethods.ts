/** Sessions begin, are joined, and are left. */
import type { RestoredSession } from '@tarn-code/acp-bridge/bridge/sessions/restore';
import { SESSION_EVENTS } from '@tarn-code/acp-bridge/events/eventTypes';
import { SESSION_META_KEYS } from '@tarn-code/acp-bridge/protocol/metaKeys';
import { normalizeSessionIdForLookup } from '@tarn-code/core/sessions/sessionId';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { InvalidSessionCursorError, readSessionPage } from '../../config/sessionPage.ts';
import { shapeReplayForClient } from '../http/eventShaping.ts';
import { RequestError } from '../http/requestParsing.ts';
import { assertNoLiveCall } from '../live/liveSessionSource.ts';
import { archiveCoordinator } from '../sessions/archiveCoordinator.ts';
import { parseOptionalText } from '../sessions/sessionRequestParsing.ts';
import { storedSessions } from '../sessions/storedSessions.ts';
import { parseWorktreeRequest } from '../sessions/worktreeRequest.ts';
import { type AcpCall, OpenedSession, type SessionCall } from './acpCall.ts';
import { parseSessionWorkspaceCwd, requireSessionId } from './acpParams.ts';
import { askPermission, updateFrame } from './eventFrames.ts';
import type { SessionBinding } from './sessionBinding.ts';
import { removeOrphanSession } from './sessionCatalog.ts';

/**
 * The spawn, the binding and the state come first; following is left to the callback and starts at
 * the lastEventId that the spawn gave, so what happens while the state is read still comes after
 * that mark.
 */
export async function newSession(call: AcpCall): Promise<OpenedSession> {
  const { runtime, params, context } = call;
  const { bridge, workspaceCwd } = runtime;
  // Anything but an object counts as empty, so the reads below find undefined instead of failing.
  const meta = isRecord(params['_meta']) ? params['_meta'] : {};
  const { sessionId, lastEventId } = await bridge.spawnOrAttach({
    workspaceCwd: parseSessionWorkspaceCwd(params, workspaceCwd),
    clientId: context.clientId,
    sessionId: parseOptionalText(meta, SESSION_META_KEYS.sessionId),
    worktree: parseWorktreeRequest({ worktree: meta[SESSION_META_KEYS.worktree] }, runtime),
  });
  const binding = bind(call, sessionId);
  const state = await describeSession(call, sessionId);
  // The connection may have been destroyed while the state was read, after bind had looked.
  assertConnected(call);
  return new OpenedSession(call.connection.lane, { sessionId, ...state }, () =>
    call.follow(binding, lastEventId),
  );
}

/**
 * Replays the history first, then answers, and leaves the live events to beginSession. The order
 * matters, since the client builds its view from the frames as they come.
 */
export async function restoreSession(
  call: AcpCall,
  action: 'load' | 'resume',
): Promise<OpenedSession> {
  const { daemon, runtime, connection, params, context } = call;
  const sessionId = normalizeSessionIdForLookup(requireSessionId(params));
  // The folder that comes back isn't used, as the restore goes by id; only a refusal thrown here
  // counts.
  parseSessionWorkspaceCwd(params, runtime.workspaceCwd);
  const session = await archiveCoordinator(daemon).runSharedMany([sessionId], () =>
    runtime.bridge.restoreSession(action, { sessionId, clientId: context.clientId }),
  );
  // One that is open already begins anew: its client wants to see it from the start.
  connection.leave(sessionId, { keepsStream: true });
  // Has to come after the leave, which goes by the session id as well and would otherwise meet the
  // new binding.
  const binding = bind(call, sessionId);
  const { compactedReplay = [], liveJournal = [] } = shapeReplayForClient(session, runtime.trusted);
  for (const event of [...compactedReplay, ...liveJournal]) {
    // Other kinds of events aren't history to show. Questions that are still open come from
    // pendingInteractions in beginSession.
    if (event.type !== SESSION_EVENTS.update) continue;
    // An event without a frame is skipped. The first frame that isn't delivered ends the replay,
    // because later ones would leave a gap.
    const frame = updateFrame(sessionId, event, runtime.trusted);
    // Waits for the client, which may be slow to take a long history.
    if (frame && (await binding.lane.send(frame)) !== 'delivered') break;
  }
  const state = await describeSession(call, sessionId);
  assertConnected(call);
  // The answer takes the lane of the binding, the same one as the replay, so it queues behind the
  // history. A new session has none and answers on the lane of the connection.
  return new OpenedSession(binding.lane, state, () => beginSession(call, binding, session));
}

/** From here on the client hears all that happens. It is asked what others were asked before it came. */
export function beginSession(
  { connection, follow }: AcpCall,
  binding: SessionBinding,
  { pendingInteractions, lastEventId }: RestoredSession,
): void {
  // The sends aren't awaited, so nothing else runs between them and follow: the questions are on
  // the lane before the first live event.
  for (const question of pendingInteractions) {
    const frame = askPermission(connection, binding.sessionId, question);
    if (frame) void binding.lane.send(frame);
  }
  // Counts from the restore, not from now, so events that came during the replay aren't lost.
  follow(binding, lastEventId);
}

/** A copy of the conversation. One that its client never hears of is deleted. */
export async function forkSession(call: SessionCall): Promise<OpenedSession> {
  const { runtime, sessionId, params, context } = call;
  const { name } = params;
  // A name that isn't a string is left out, not refused.
  const branch = await runtime.bridge.branchSession(
    sessionId,
    typeof name === 'string' ? { name } : {},
    context,
  );
  // Used twice: when a step below fails, and when the answer doesn't reach the client.
  const remove = () => removeOrphanSession(call, branch.sessionId);
  try {
    // The client may have left the first session while the copy was made. This throws inside the
    // try, so the copy is cleaned up.
    call.binding.signal.throwIfAborted();
    const binding = bind(call, branch.sessionId);
    const state = await describeSession(call, branch.sessionId);
    assertConnected(call);
    return new OpenedSession(
      call.connection.lane,
      { sessionId: branch.sessionId, ...state },
      outcome => {
        call.follow(binding, branch.lastEventId);
        // Not awaited, as the callback returns at once. A failed removal is logged by
        // removeOrphanSession and doesn't surface here.
        void outcome.then(result => (result === 'delivered' ? undefined : remove()));
      },
    );
  } catch (error) {
    // Has to come before the removal, which spares a session with a clientCount above 0, and this
    // client would be counted.
    runtime.bridge.detachClient(branch.sessionId, context.clientId);
    await remove();
    throw error;
  }
}

/** The client may have gone while its session came to be. */
function bind({ runtime, connection, context }: AcpCall, sessionId: string) {
  // The bridge already counts this client. Without the detach, closeSession could find a
  // clientCount of 1 for somebody who is gone and never close the session.
  if (connection.isDestroyed) {
    runtime.bridge.detachClient(sessionId, context.clientId);
    throw new DOMException('The client has gone.', 'AbortError');
  }
  return connection.bind(sessionId);
}

function assertConnected({ connection }: AcpCall): void {
  if (connection.isDestroyed) throw new DOMException('The client has gone.', 'AbortError');
}

/** Models, modes and options, with which editors fill their menus. */
export async function describeSession(
  { runtime, daemon }: AcpCall,
  sessionId: string,
): Promise<object> {
  // A failed read gives an empty object and a warning: the session still opens, only without its
  // menus.
  try {
    const status = await runtime.bridge.getSessionContextStatus(sessionId);
    const state = readMember(status, 'state');
    const [models, modes] = [readMember(state, 'models'), readMember(state, 'modes')];
    const configOptions = pickRoutableOptions(readMember(state, 'configOptions'));
    // Spreading false or undefined adds nothing, so a part that is missing or misshapen is absent
    // from the answer.
    return {
      ...(isRecord(models) && { models }),
      ...(isRecord(modes) && { modes }),
      ...(configOptions && { configOptions }),
    };
  } catch (error) {
    daemon.log.warn(`/acp configOptionsFor(${sessionId}) failed: ${String(error)}`);
    return {};
  }
}

/**
 * Of options with the ids model, mode and theme the first two stay. No array gives undefined,
 * which callers tell apart from an empty list.
 */
export function pickRoutableOptions(options: unknown): unknown[] | undefined {
  if (!Array.isArray(options)) return undefined;
  return options.filter(option => HTTP_ACP_CONFIG_OPTION_IDS.has(readText(option, 'id') ?? ''));
}

export const MODE_OPTION_ID = 'mode';
const HTTP_ACP_CONFIG_OPTION_IDS: ReadonlySet<string> = new Set(['model', MODE_OPTION_ID]);

export async function listSessions({ runtime, params }: AcpCall): Promise<object> {
  // A cwd of null counts as not given.
  parseSessionWorkspaceCwd(params['cwd'] === null ? {} : params, runtime.workspaceCwd);
  const { cursor, _meta } = params;
  const request = {
    ...(typeof cursor === 'string' && { cursor }),
    ...(isRecord(_meta) && { _meta }),
  };
  // Only a bad cursor becomes a fault of the request; other errors pass unchanged.
  return readSessionPage(storedSessions(runtime), request).catch(error => {
    throw error instanceof InvalidSessionCursorError ? new RequestError(error.message) : error;
  });
}

/** Others may go on with it. */
export async function closeSession({
  runtime: { bridge },
  daemon,
  connection,
  sessionId,
}: SessionCall): Promise<object> {
  // Comes before the leave, so a refused close leaves the client's binding as it was.
  assertNoLiveCall([sessionId]);
  connection.leave(sessionId);
  // Asked after the leave, so that this client doesn't count itself. With one other client or
  // subscriber left the session stays open.
  const isAlone =
    bridge.hasSession(sessionId) &&
    bridge.getSessionSummary(sessionId).clientCount === 0 &&
    bridge.countSubscribers(sessionId) === 0;
  if (isAlone) {
    await archiveCoordinator(daemon).runExclusiveMany([sessionId], async () => {
      // Asked again, because the session may have ended while this waited for its exclusive turn.
      if (bridge.hasSession(sessionId)) await bridge.closeSession(sessionId);
    });
  }
  return {};
}
