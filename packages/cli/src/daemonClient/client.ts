// What the published package offers to programs and pages, name by name.
export type {
  ContentBlock,
  PermissionVote,
  PromptRequest,
  TurnResult,
} from './answers/prompts.ts';
export type { CreateSessionRequest, RestoreSessionRequest } from './answers/sessions.ts';
export { DaemonAuthFlow } from './auth/daemonAuthFlow.ts';
export { createClientId } from './clientId.ts';
export { plainTextAdapter } from './conformance/plainTextAdapter.ts';
export { DaemonClient } from './daemonClient.ts';
export {
  DaemonCapabilityMissingError,
  DaemonHttpError,
  DaemonPendingPromptLimitError,
  DaemonPromptLostError,
  DaemonSessionIdProtocolError,
  DaemonStandaloneCreationOutcomeUnknownError,
  DaemonStandaloneProtocolError,
  DaemonStreamSilentError,
  DaemonTimeoutError,
  DaemonUnreachableError,
  isSessionLevelNotFound,
  isSubagentSessionNotFound,
} from './daemonClientErrors.ts';
export { DaemonSessionClient } from './session/daemonSessionClient.ts';
export { SessionView } from './session/sessionView.ts';
export { requireWorkspaceCwd } from './transport/requests.ts';
export { WorkspaceDaemonClient } from './workspaceDaemonClient.ts';
