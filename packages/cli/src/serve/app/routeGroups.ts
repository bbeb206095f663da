import { mountAcpHttp } from '../acpEndpoint/mountAcpHttp.ts';
import { registerCdpSocket } from '../browser/tunnel/cdpSocket.ts';
import { registerLocalControl } from '../routes/services/localControl.ts';
import { registerSessionDocuments } from '../routes/session/sessionDocuments.ts';
import { registerSessionEvents } from '../routes/session/sessionEvents.ts';
import { registerSessionLifecycle } from '../routes/session/sessionLifecycle.ts';
import { registerSessionRuntime } from '../routes/session/sessionRuntime.ts';
import { registerSessionSide } from '../routes/session/sessionSide.ts';
import { registerSessionTranscript } from '../routes/session/sessionTranscript.ts';
import { registerSessionTurns } from '../routes/session/sessionTurns.ts';
import { registerMcpApps } from '../routes/workspace/mcpApps.ts';
import { registerTerminals } from '../routes/workspace/terminals.ts';
import { registerWorkspaceRuntimeStatus } from '../routes/workspace/workspaceRuntimeStatus.ts';
import type { ServeRoutes } from './serveRoutes.ts';

/** One line for each group of routes. */
export const ROUTE_GROUPS: ReadonlyArray<(routes: ServeRoutes) => void> = [
  registerSessionLifecycle,
  registerSessionEvents,
  registerSessionTurns,
  registerSessionRuntime,
  registerSessionSide,
  registerSessionDocuments,
  registerWorkspaceRuntimeStatus,
  registerSessionTranscript,
  mountAcpHttp,
  registerLocalControl,
  registerMcpApps,
  registerCdpSocket,
  registerTerminals,
];
