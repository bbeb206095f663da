/** What the user learns of the agent's work while it goes on: a line, its sessions, its questions. */
import { SESSION_EVENTS } from '@tarn-code/acp-bridge/events/eventTypes';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import { storedSessions } from '../../sessions/storedSessions.ts';
import type { LiveHostCoordinator } from '../host/liveHostCoordinator.ts';
import type { LiveCallContext } from './callContext.ts';
import type { AgentSession } from './coordinatorSession.ts';
import { tellOwedResult } from './delegation.ts';
import {
  type PermissionEvent,
  type SessionEvent,
  sessionUpdate,
  toolPermissionEvent,
  workerIdFromEvent,
} from './sessionEventReadings.ts';

/** Until the call ends, or the session does. */
export async function observeAgent(
  context: LiveCallContext,
  agent: AgentSession,
  host: LiveHostCoordinator,
): Promise<void> {
  const { runtime, sessionId } = agent;
  const { signal } = context.abort;
  // A Map keeps the order of arrival, so the oldest open request is found first.
  const waiting = new Map<string, PermissionEvent>();
  for await (const event of runtime.bridge.subscribeEvents(sessionId, { signal })) {
    if (signal.aborted) return;
    updateCoordinatorStatus(context, event, host);
    // Not awaited: reading stored metadata must not hold up the next event. The empty catch keeps
    // a failure from becoming an unhandled rejection.
    captureWorker(context, agent, event, host).catch(() => {});
    tellOwedResult(context, agent, event).catch(() => {});
    const permission = toolPermissionEvent(event);
    if (permission) notePermission(context, agent, permission, waiting, host);
    // Checked last, so that the closing event still passes through the steps above.
    if (event.type === SESSION_EVENTS.died || event.type === SESSION_EVENTS.closed) return;
  }
}

function updateCoordinatorStatus(
  context: LiveCallContext,
  event: SessionEvent,
  host: LiveHostCoordinator,
): void {
  const update = sessionUpdate(event);
  if (!update || context.stopping) return;
  const { sessionUpdate: kind, status, title } = update;
  if (kind === 'tool_call') {
    // Only the first line counts: 'Run tests\nin src' shows as 'Run tests'. A title that isn't a
    // string gives an empty line.
    const [line = ''] = typeof title === 'string' ? title.split('\n') : [];
    host.setStatusText(context.epoch, sanitizeLine(line));
  } else if (
    kind === 'agent_message_chunk' ||
    (kind === 'tool_call_update' && (status === 'completed' || status === 'failed'))
  ) {
    // Once the agent speaks or the tool has ended, its title no longer fits, so no text is passed.
    // Other updates of a running tool leave the line alone.
    host.setStatusText(context.epoch);
  }
}

async function captureWorker(
  context: LiveCallContext,
  { runtime, sessionId: parentId }: AgentSession,
  event: SessionEvent,
  host: LiveHostCoordinator,
): Promise<void> {
  const sessionId = workerIdFromEvent(event);
  const { pendingWorkerIds } = context;
  const isKnown = () => context.workers.some(worker => worker.sessionId === sessionId);
  // Several events can name the same worker while its metadata is still being read. The pending
  // set stops a second read, and `isKnown` stops one after the worker is listed.
  if (!sessionId || sessionId === parentId || isKnown() || pendingWorkerIds.has(sessionId)) return;
  pendingWorkerIds.add(sessionId);
  try {
    const metadata = await storedSessions(runtime).readCreationMetadataIfReadable(
      sessionId,
      'active',
    );
    // The worker must name this session as its parent, and the call must still have the same
    // agent, which may have changed during the read.
    const isOfCall =
      metadata?.parentSessionId === parentId && context.agent?.sessionId === parentId;
    // Asked again because the call may have ended while the read was awaited.
    if (!isOfCall || context.abort.signal.aborted || isKnown()) return;
    const { workspaceCwd, workspaceId } = runtime;
    context.workers = [...context.workers, { workspaceCwd, workspaceId, sessionId }];
    host.setWorkers(context.epoch, context.workers);
  } finally {
    // Also after a failed read, so that a later event with this id can try again.
    pendingWorkerIds.delete(sessionId);
  }
}

/** No word of the user answers it: what the microphone hears may come from anybody. */
function notePermission(
  context: LiveCallContext,
  { sessionId }: AgentSession,
  permission: PermissionEvent,
  waiting: Map<string, PermissionEvent>,
  host: LiveHostCoordinator,
): void {
  const { requestId, pending, isQuestion } = permission;
  if (pending) waiting.set(requestId, permission);
  else waiting.delete(requestId);
  // Questions stay in the map but are passed over. With a question q1 and then permissions p1 and
  // p2 waiting, p1 is shown, and p2 once p1 is settled. With none left, the host gets undefined.
  const first = [...waiting.values()].find(each => !each.isQuestion);
  host.setPendingPermission(
    context.epoch,
    first && { sessionId, requestId: first.requestId, title: sanitizeLine(first.title) },
  );
  // The host is updated even for a settled request or a stopping call, but the voice speaks only
  // when a request is new to a call that goes on.
  if (!pending || context.stopping) return;
  context.realtime?.speakToUser(isQuestion ? QUESTION_WAITS : PERMISSION_WAITS);
}

const PERMISSION_WAITS =
  'The agent needs your permission to go on. The question is on your screen.';
const QUESTION_WAITS = 'The agent has a question for you. It is on your screen.';
