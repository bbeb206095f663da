/** Model, options and mode of a session, as clients choose them. */
import { SESSION_EVENTS } from '../../events/eventTypes.ts';
import { getCanonicalModelId } from '../../protocol/acpMeta.ts';
import { SESSION_META_KEYS } from '../../protocol/metaKeys.ts';
import type { BridgeState, ClientContext } from '../bridgeState.ts';
import { askSession, requireAnsweringSession, runSessionOperation } from './askSession.ts';
import type { ApprovalModeChange, SessionEntry } from './sessionEntries.ts';
import { InvalidSessionMetadataError } from './sessionMetadata.ts';

export interface ModelRequest {
  modelId: string;
  [field: string]: unknown;
}

export function setSessionModel(
  state: BridgeState,
  sessionId: string,
  request: ModelRequest,
  context?: ClientContext,
): Promise<object> {
  const { entry, clientId } = requireAnsweringSession(state, sessionId, context);
  return changeModel(state, entry, request, clientId);
}

/**
 * Takes the entry itself, so it does not check the session or the client; `setSessionModel` does
 * that before it calls.
 */
export function changeModel(
  state: BridgeState,
  entry: SessionEntry,
  request: ModelRequest,
  clientId?: string,
): Promise<object> {
  return queueModelChange(entry, async () => {
    const answer = await askSession(state, entry, 'session/set_model', request);
    // Runs only after the agent has agreed: if the request fails, the entry keeps its old model
    // and no event goes out. The requested id is handed over for an answer that names no other.
    noteModel(entry, getCanonicalModelId(answer, request.modelId), clientId);
    return answer;
  });
}

export interface ConfigOptionRequest {
  configId: string;
  value: unknown;
  _meta?: Record<string, unknown>;
}

export interface ConfigOptionAnswer {
  configOptions?: unknown;
  _meta?: unknown;
}

/** The agent tells all clients of the new options itself. */
export function setSessionConfigOption(
  state: BridgeState,
  sessionId: string,
  request: ConfigOptionRequest,
  context?: ClientContext,
): Promise<ConfigOptionAnswer> {
  const { entry, clientId } = requireAnsweringSession(state, sessionId, context);
  return queueModelChange(entry, async () => {
    const method = 'session/set_config_option';
    const answer = await askSession<ConfigOptionAnswer>(state, entry, method, request, {
      timeoutMs: state.limits.initTimeoutMs,
    });
    // An option need not concern the model, so there is no requested id to fall back on. If
    // undefined comes back, the current model stays and no switch is published.
    const modelId = getCanonicalModelId(answer, undefined);
    if (modelId !== undefined) noteModel(entry, modelId, clientId);
    return answer;
  });
}

/** One change after the other, and one that fails keeps none of the later ones from its turn. */
function queueModelChange<Result>(
  entry: SessionEntry,
  change: () => Promise<Result>,
): Promise<Result> {
  // The operation begins when its turn comes, not when it is queued. If A is running and B and C
  // are called, B waits for A and C for B, as each call replaces the tail before another can read
  // it.
  const result = entry.modelChangeQueue.then(() => runSessionOperation(entry, change));
  // The tail swallows the failure, since `then` above would otherwise skip all later changes. The
  // caller still gets it through `result`.
  entry.modelChangeQueue = result.catch(() => {});
  return result;
}

function noteModel(entry: SessionEntry, modelId: string, clientId: string | undefined): void {
  const { sessionId, events } = entry;
  // Set before the event goes out, so whoever reacts to it finds the new model in the entry.
  entry.currentModelId = modelId;
  events.publish({
    type: SESSION_EVENTS.modelSwitched,
    data: { sessionId, modelId },
    ...(clientId !== undefined && { originatorClientId: clientId }),
  });
}

export interface ApprovalModeOptions {
  /** Later sessions of the project begin in it, too. */
  persist?: boolean;
  /** Whether to plan first. The mode is then that in which the plan will be carried out. */
  planMode?: boolean | undefined;
}

export interface ApprovalModeResult {
  sessionId: string;
  previous: string | undefined;
  next: string;
  persisted: boolean;
}

export function setSessionApprovalMode(
  state: BridgeState,
  sessionId: string,
  mode: string,
  options: ApprovalModeOptions = {},
  context?: ClientContext,
): Promise<ApprovalModeResult> {
  const { entry, clientId } = requireAnsweringSession(state, sessionId, context);
  // Checked before anything is sent to the agent. `applyApprovalMode` has no such check, so code
  // that calls it directly must see to this itself.
  if (options.persist && entry.sourceType === 'standalone') {
    throw new InvalidSessionMetadataError(
      'persist',
      'Standalone approval mode changes are session-scoped',
    );
  }
  return applyApprovalMode(state, entry, mode, options, clientId);
}

/** Publishes nothing: the agent tells of each change of the mode, whoever wanted it. */
export async function applyApprovalMode(
  state: BridgeState,
  entry: SessionEntry,
  modeId: string,
  { persist = false, planMode }: ApprovalModeOptions = {},
  clientId?: string,
): Promise<ApprovalModeResult> {
  // The mode at the time of the call. It is not read again when the operation runs or the agent
  // answers.
  const { sessionId, currentApprovalMode: previous } = entry;
  const change: ApprovalModeChange = {
    persisted: persist,
    ...(clientId !== undefined && { originatorClientId: clientId }),
  };
  // `persist` is sent only when true, whereas a `planMode` of false is sent too: it differs from
  // undefined, which leaves the key out.
  const _meta = {
    ...(persist && { [SESSION_META_KEYS.persistApprovalMode]: true }),
    ...(planMode !== undefined && { [SESSION_META_KEYS.planMode]: planMode }),
  };
  return runSessionOperation(entry, async () => {
    // The agent takes and tells them in this order.
    const changes = entry.approvalModeChanges;
    // Noted before the request goes out, because the agent may tell of the change before it
    // answers.
    changes.push(change);
    try {
      await askSession(state, entry, 'session/set_mode', { modeId, _meta });
    } finally {
      // Also done when the request fails, so that the list holds only changes under way. The
      // record is found by identity, as an overlapping change may have equal fields.
      changes.splice(changes.indexOf(change), 1);
    }
    // With `planMode` true, a `modeId` of 'default' is what the agent is sent, but `next` is
    // 'plan'. With false or undefined, `next` is 'default'.
    const next = planMode ? 'plan' : modeId;
    // Reached only if the agent accepted; after a failure the entry keeps its former mode.
    entry.currentApprovalMode = next;
    return { sessionId, previous, next, persisted: persist };
  });
}
