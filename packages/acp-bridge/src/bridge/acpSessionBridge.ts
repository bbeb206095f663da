/*
 * Puts together the object through which clients use the sessions of a workspace. The operations
 * live in other modules as functions whose first parameter is the shared `BridgeState`;
 * `createAcpSessionBridge` makes that state once and `bindAll` fixes it as their first argument,
 * so callers pass only the rest. Values that change over time are getters beside the bound
 * operations and read the same state. The work itself is done in the imported functions; the code
 * here decides what is offered and under which name.
 */
import {
  type AcpSessionBridgeOptions,
  type BridgeState,
  createBridgeState,
  requireSession,
} from './bridgeState.ts';
import * as clients from './clients.ts';
import { getWorkspaceRuntimeLifecycleSnapshot } from './runtimeState.ts';
import { measureActiveWorkCoverage } from './sessions/activeWork.ts';
import { closeIdleSession, schedulePromptSettledClose } from './sessions/autoClose.ts';
import { findCloseOutcome } from './sessions/closeState.ts';
import { closeSession, killSession } from './sessions/endSession.ts';
import {
  requestSessionTranscriptPage,
  requestSessionTurnIndexPage,
} from './sessions/historyPages.ts';
import { spawnOrAttach } from './sessions/newSession.ts';
import { restoreSession } from './sessions/restore.ts';
import * as artifacts from './sessions/sessionArtifacts.ts';
import * as attachments from './sessions/sessionAttachments.ts';
import { branchSession, createSideTaskSession } from './sessions/sessionBranch.ts';
import * as choices from './sessions/sessionChoices.ts';
import { setSessionPrs, updateSessionMetadata } from './sessions/sessionMetadata.ts';
import { SESSION_OPERATIONS } from './sessions/sessionOperations.ts';
import { rewindSession } from './sessions/sessionRewind.ts';
import * as side from './sessions/sessionSide.ts';
import { summarizeSession } from './sessions/sessionSummary.ts';
import { killAllSync, shutdownBridge } from './shutdown.ts';
import { subscribeEvents } from './subscriptions.ts';
import { enqueueBackgroundNotification } from './turns/backgroundNotifications.ts';
import * as midTurn from './turns/midTurnMessages.ts';
import * as prompts from './turns/prompts.ts';
import { getSessionTurnStatus } from './turns/turnStatusQuery.ts';
import { WORKSPACE_OPERATIONS } from './workspace/workspaceTable.ts';

/**
 * Derived from the returned object, so an operation added below is part of the type without a
 * second declaration.
 */
export type AcpSessionBridge = ReturnType<typeof createAcpSessionBridge>;

/** The sessions of one workspace, shared among any number of clients. */
export function createAcpSessionBridge(options: AcpSessionBridgeOptions) {
  const state = createBridgeState(options);
  // Set before the bridge is handed out, when no session exists yet, so no session can come to
  // rest unnoticed. The callback needs the finished state, which is why it isn't one of the
  // options.
  state.onSessionAtRest = entry => schedulePromptSettledClose(state, entry);
  // Plain values and getters stay outside `bindAll`, which takes functions only and would read a
  // getter just once. For the same reason, a copy made with `{ ...bridge }` would freeze the
  // getters at their values of that moment.
  return {
    ...bindAll(state, {
      // Sessions
      spawnOrAttach,
      restoreSession,
      requestSessionTranscriptPage,
      requestSessionTurnIndexPage,
      closeSession,
      closeIdleSession,
      /** There while it isn't decided whether the session ends. What is sent to it waits for that. */
      findCloseOutcome,
      killSession,
      // No client id is passed on, so this works for callers that aren't registered with the
      // session. An id that isn't live throws `SessionNotFoundError`.
      getSessionSummary: (bridge, sessionId: string) =>
        summarizeSession(bridge, requireSession(bridge, sessionId).entry),
      listWorkspaceSessions: clients.listWorkspaceSessions,
      // Goes through the options in the state, not those given to this function:
      // `createBridgeState` has wrapped the callback there so that `catalogRevision` is counted up
      // first. Calling the caller's own callback directly would leave the revision behind.
      markSessionCatalogChanged: (bridge: BridgeState) => bridge.options.onCatalogChanged?.(),

      // Turns
      sendPrompt: prompts.sendPrompt,
      getPendingPrompts: prompts.getPendingPrompts,
      removePendingPrompt: prompts.removePendingPrompt,
      continueSession: prompts.continueSession,
      cancelSession: prompts.cancelSession,
      getSessionTurnStatus,
      enqueueMidTurnMessage: midTurn.enqueueMidTurnMessage,
      getMidTurnMessages: midTurn.getMidTurnMessages,
      removeMidTurnMessage: midTurn.removeMidTurnMessage,
      enqueueBackgroundNotification,

      // What clients steer and ask
      ...SESSION_OPERATIONS,
      setSessionModel: choices.setSessionModel,
      setSessionConfigOption: choices.setSessionConfigOption,
      setSessionApprovalMode: choices.setSessionApprovalMode,
      generateSessionRecap: side.generateSessionRecap,
      generateSessionBtw: side.generateSessionBtw,
      setSessionLanguage: side.setSessionLanguage,
      changeSessionCwd: side.changeSessionCwd,
      executeShellCommand: side.executeShellCommand,
      updateSessionMetadata,
      setSessionPrs,
      rewindSession,
      branchSession,
      createSideTaskSession,

      // Files that clients send
      storeSessionAttachment: attachments.storeSessionAttachment,
      listSessionAttachments: attachments.listSessionAttachments,
      readSessionAttachment: attachments.readSessionAttachment,
      removeSessionAttachment: attachments.removeSessionAttachment,

      // What has been made in a session
      getSessionArtifacts: artifacts.getSessionArtifacts,
      addSessionArtifact: artifacts.addSessionArtifact,
      removeSessionArtifact: artifacts.removeSessionArtifact,

      // Clients
      subscribeEvents,
      // Read from the live entry at each call; like the neighbours that use `requireSession`, it
      // throws for an unknown session instead of giving undefined.
      getSessionLastEventId: (bridge, sessionId: string) =>
        requireSession(bridge, sessionId).entry.events.lastEventId,
      getSessionEventEpoch: (bridge, sessionId: string) =>
        requireSession(bridge, sessionId).entry.events.epoch,
      /** Those who look, also without a name. */
      countSubscribers: (bridge, sessionId: string) =>
        requireSession(bridge, sessionId).entry.events.subscriberCount,
      respondToSessionPermission: clients.respondToSessionPermission,
      respondToPermission: clients.respondToPermission,
      recordHeartbeat: clients.recordHeartbeat,
      detachClient: clients.detachClient,
      severSessionClients: clients.severSessionClients,
      knownClientIds: clients.listKnownClientIds,

      // The workspace
      ...WORKSPACE_OPERATIONS,

      // The bridge itself
      getWorkspaceRuntimeLifecycleSnapshot,
      shutdown: shutdownBridge,
      killAllSync,
    }),
    boundWorkspace: state.boundWorkspace,
    /** Who has allowed what, for diagnostics. */
    permissionAudit: state.permissions.audit,
    // Answers false for an unknown id where the operations would throw, so it can be asked first.
    hasSession: (sessionId: string) => state.byId.has(sessionId),
    /** Of the agent that takes new work. */
    get agentPid() {
      // Undefined before the first start, and again once the agent is dying or retired, even while
      // a retired one still finishes its sessions.
      return state.liveChannel?.child.pid;
    },
    // Measured anew at each read.
    get activeWorkCoverage() {
      return measureActiveWorkCoverage(state);
    },
    // Starts at 0 and goes up by one per change, so two equal readings mean that no change was
    // counted in between.
    get catalogRevision() {
      return state.catalogRevision;
    },
    // Counts the entries in `byId`, unlike `admittedSessions`, which includes sessions on their
    // way: with one live and one still being made, this gives 1.
    get sessionCount() {
      return state.byId.size;
    },
  };
}

/**
 * `never[]` lets functions with any further parameters fit, since parameters are compared in
 * reverse; `unknown[]` would refuse one that wants a string.
 */
type Operation = (state: BridgeState, ...args: never[]) => unknown;
/**
 * Drops the first parameter and keeps the others and the result: `(state, sessionId: string) =>
 * number` becomes `(sessionId: string) => number`.
 */
type Bound<Given extends Operation> = Given extends (
  state: BridgeState,
  ...args: infer Arguments
) => infer Result
  ? (...args: Arguments) => Result
  : never;

/** Each operation is a function over the state; callers of the bridge don't see it. */
function bindAll<Operations extends Record<string, Operation>>(
  state: BridgeState,
  operations: Operations,
): { [Name in keyof Operations]: Bound<Operations[Name]> } {
  // `bind` fixes the state and sets `this` to null, so operations can't rely on `this`, and
  // callers may take a method off the bridge and call it alone. `Object.fromEntries` forgets which
  // name has which type; the assertion restores that, and nothing checks it at run time.
  return Object.fromEntries(
    Object.entries(operations).map(([name, operation]) => [name, operation.bind(null, state)]),
  ) as { [Name in keyof Operations]: Bound<Operations[Name]> };
}
