/*
 * Handles what clients do with sessions that already exist: they vote on permission requests, give
 * signs of life, leave, and ask what is there. Votes and heartbeats pass through `requireSession`,
 * and go on with the client id it returns. Leaving takes an unknown session as already gone. It
 * lowers the counts on the session entry and then hands over to the auto-close checks, which
 * decide whether the session ends as well.
 */
import { isAbsolute } from 'node:path';
import { canonicalizeWorkspacePath } from '@tarn-code/core/utils/paths/paths';
import { type BridgeState, type ClientContext, isLive, requireSession } from './bridgeState.ts';
import { maybeCloseIdleSession, rearmPromptSettledClose } from './sessions/autoClose.ts';
import { unregisterClient } from './sessions/sessionEntries.ts';
import { summarizeSession } from './sessions/sessionSummary.ts';

export interface VoterContext extends ClientContext {
  /** By the route, from where the request has come. */
  fromLoopback?: boolean | undefined;
}

/** Whether the answer counts. It doesn't when another client was quicker. */
export function respondToSessionPermission(
  state: BridgeState,
  sessionId: string,
  requestId: string,
  response: unknown,
  context: VoterContext = {},
): boolean {
  // The vote carries the id that `requireSession` returns, not the one the caller put into
  // `context`.
  const { clientId } = requireSession(state, sessionId, context);
  const { fromLoopback } = context;
  return state.permissions.vote(sessionId, requestId, response, { clientId, fromLoopback });
}

/** For clients that name only the question. */
export function respondToPermission(
  state: BridgeState,
  requestId: string,
  response: unknown,
  context: VoterContext = {},
): boolean {
  const sessionId = state.permissions.peekSessionFor(requestId);
  if (sessionId === undefined || !state.byId.has(sessionId)) {
    // Quoting keeps an id with line breaks on a single log line. A session that wasn't found is
    // printed as undefined.
    const [request, session] = [requestId, sessionId].map(text => JSON.stringify(text));
    state.log(
      `legacy permission vote ${request} has no live session (peek returned ${session}); returning 404.`,
    );
    return false;
  }
  return respondToSessionPermission(state, sessionId, requestId, response, context);
}

export function recordHeartbeat(
  state: BridgeState,
  sessionId: string,
  context: ClientContext = {},
): { sessionId: string; clientId?: string; lastSeenAt: number } {
  const { entry, clientId } = requireSession(state, sessionId, context);
  const lastSeenAt = Date.now();
  // Moves on even when the caller has no client id, since the session reaper measures idle time
  // from it.
  entry.sessionLastSeenAt = lastSeenAt;
  if (clientId === undefined) return { sessionId, lastSeenAt };
  entry.clientLastSeenAt.set(clientId, lastSeenAt);
  return { sessionId, clientId, lastSeenAt };
}

/** The session goes on without this client. */
export function detachClient(state: BridgeState, sessionId: string, clientId?: string): void {
  const entry = state.byId.get(sessionId);
  if (!entry) return;
  const wasRegistered = clientId !== undefined && unregisterClient(entry, clientId);
  // Falls only for an id that `unregisterClient` confirms, and not below zero, so an anonymous
  // detach leaves the count alone.
  if (wasRegistered && entry.attachCount > 0) entry.attachCount--;
  // Closes now if nothing holds the session. While the grace after a prompt still runs, this does
  // nothing, and the next call sets a timer for the rest of it.
  void maybeCloseIdleSession(state, entry, 'last_client_detached');
  rearmPromptSettledClose(state, entry);
}

/** Whether the session is gone afterwards. */
export function severSessionClients(state: BridgeState, sessionId: string): boolean {
  const entry = state.byId.get(sessionId);
  if (!entry) return true;
  // Works on a copy, because detaching may change the map during the loop. An id with a count of 3
  // is detached three times.
  for (const [clientId, count] of [...entry.clientIds]) {
    for (let i = 0; i < count; i++) detachClient(state, sessionId, clientId);
  }
  // A close begun above may still wait for the agent, so the session can count as live here and
  // end a moment later.
  return !isLive(state, entry);
}

export function listWorkspaceSessions(state: BridgeState, workspaceCwd: string) {
  // The bound path itself matches without being canonicalized. Another relative path is not
  // resolved and gives an empty list.
  const isServed =
    workspaceCwd === state.boundWorkspace ||
    (isAbsolute(workspaceCwd) && canonicalizeWorkspacePath(workspaceCwd) === state.boundWorkspace);
  return isServed ? [...state.byId.values()].map(entry => summarizeSession(state, entry)) : [];
}

/** Of all sessions. */
export function listKnownClientIds({ byId }: BridgeState): Set<string> {
  // A client that is in several sessions appears once.
  return new Set([...byId.values()].flatMap(({ clientIds }) => [...clientIds.keys()]));
}
