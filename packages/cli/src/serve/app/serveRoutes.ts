import type { Express, RequestHandler } from 'express';
import type { OperatorRules } from '../gates/mutationGate.ts';
import type { SocketRoutes } from '../http/socketRoutes.ts';
import type { SessionGuards } from '../sessions/sessionGuards.ts';
import type { ServeDaemon } from './serveDaemon.ts';

/** What a group of routes is registered with. */
export interface ServeRoutes {
  app: Express;
  /** WebSockets are mounted by `onSocket`. */
  sockets: SocketRoutes;
  daemon: ServeDaemon;
  /** For routes about one session: they find its workspace and check who asks. */
  guards: SessionGuards;
  operators: OperatorRules;
  /** In front of routes that act with all of the user's rights. */
  requireOperator: RequestHandler;
}
