import { registerSessionEvents } from '../routes/session/sessionEvents.ts';
import { registerSessionLifecycle } from '../routes/session/sessionLifecycle.ts';
import { registerSessionTranscript } from '../routes/session/sessionTranscript.ts';
import { registerSessionTurns } from '../routes/session/sessionTurns.ts';
import type { ServeRoutes } from './serveRoutes.ts';

/** One line for each group of routes. */
export const ROUTE_GROUPS: ReadonlyArray<(routes: ServeRoutes) => void> = [
  registerSessionLifecycle,
  registerSessionEvents,
  registerSessionTurns,
  registerSessionTranscript,
];
