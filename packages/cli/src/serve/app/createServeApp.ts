/*
 * Builds the Express application and the socket routes that belong to it. An HTTP request passes
 * the host gate, the origin gate, the token check, the rate limiter and the body parser, in this
 * order, before a route group sees it. Health, channel webhooks and the pages of the web shell
 * answer earlier, each as far up as it needs to be. Sockets get gates made from the same host
 * gate, origin allowlist and credentials, so both ways in follow one set of rules.
 */
import { readSecret } from '@tarn-code/core/secrets/brandSecret';
import express, { type Express, type RequestHandler } from 'express';
import { mountMcpAppSandbox } from '../browser/pages/mcpAppSandbox.ts';
import {
  createSendIndex,
  mountWebShellAssets,
  mountWebShellSpaFallback,
  WEB_SHELL_FOLDER,
} from '../browser/pages/webShellPages.ts';
import { createAccessLog } from '../gates/accessLog.ts';
import { bearerAuth, singleTokenCredentials } from '../gates/bearerAuth.ts';
import { toMiddleware } from '../gates/gate.ts';
import { hostAllowlist } from '../gates/hostGate.ts';
import { isLoopbackBind } from '../gates/listenerIdentity.ts';
import { createMutationGate, type OperatorRules } from '../gates/mutationGate.ts';
import { MutableOriginAllowlist, parseAllowOriginPatterns } from '../gates/originAllowlist.ts';
import { createOriginGate } from '../gates/originGate.ts';
import { createUpgradeGates } from '../gates/upgradeAdmission.ts';
import { isPreAuthWebShellRequest } from '../gates/webShellPreauth.ts';
import { createFinalErrorHandler } from '../http/errorHandling.ts';
import { createJsonBodyParser, translateBodyErrors } from '../http/jsonBodyParser.ts';
import { installRateLimiter, noteRefusals } from '../http/rateLimiting.ts';
import { SocketRoutes } from '../http/socketRoutes.ts';
import type { DaemonLog } from '../log/daemonLog.ts';
import { createChannelWebhooks } from '../routes/services/channelWebhooks.ts';
import { createCapabilities } from '../runner/capabilities.ts';
import { createSessionGuards } from '../sessions/sessionGuards.ts';
import { ROUTE_GROUPS } from './routeGroups.ts';
import type { ServeDaemon } from './serveDaemon.ts';

/** What answers through each listener of the daemon. */
export interface ServeApplication {
  app: Express;
  sockets: SocketRoutes;
}

/**
 * Puts the application together. The order is the guard: a request is known to come to the right name,
 * from an allowed page and from someone with the token before anything of it is read.
 */
export function createServeApp(daemon: ServeDaemon): ServeApplication {
  const { options, log, getPort } = daemon;
  const { frameAncestor: frameAncestors } = options;
  const token = daemon.token && readSecret(daemon.token);
  const operators: OperatorRules = {
    tokenConfigured: token !== undefined,
    trustedLoopbackMode: isLoopbackBind(options.hostname),
    requireAuth: options.requireAuth,
  };
  const app = express();
  // The simple parser keeps query keys flat: a[b]=c gives the key a[b], not a nested object.
  app.disable('x-powered-by').disable('etag').set('query parser', 'simple');

  noteRefusals(app, daemon);
  if (daemon.telemetry) app.use(daemon.telemetry.followRequest);
  app.use(createAccessLog(log));
  const hostGate = hostAllowlist(options.hostname, getPort);
  app.use(toMiddleware(hostGate));
  // Behind the host gate but ahead of the token check, so a probe needs no token.
  app.get('/health', (_request, response) => void response.json({ status: 'ok' }));
  // Other systems have no token of ours, but a secret of their own.
  app.use(createChannelWebhooks(daemon));

  // One object for the origin gate and the upgrade gates, so a change to it holds for both.
  const allowlist = new MutableOriginAllowlist(parseAllowOriginPatterns(options.allowOrigin));
  app.use(createOriginGate(allowlist));
  const sendIndex = createSendIndex({ folder: WEB_SHELL_FOLDER, frameAncestors });
  // Has to stand before bearerAuth, which would otherwise refuse the page itself.
  app.use(createPages(log, sendIndex));
  const credentials = singleTokenCredentials(token);
  app.use(toMiddleware(bearerAuth(credentials)));
  installRateLimiter(app, daemon);

  // Behind the token check, so the body of a refused request is never parsed here. The error
  // translator follows directly, to catch what the parser throws.
  app.use(createJsonBodyParser(), translateBodyErrors);
  app.get('/capabilities', (_request, response) => void response.json(createCapabilities(daemon)));
  // An upgrade doesn't run through the middleware above, so it needs gates of its own.
  const sockets = new SocketRoutes(createUpgradeGates(hostGate, allowlist, credentials));
  const routes = {
    app,
    sockets,
    daemon,
    operators,
    guards: createSessionGuards(daemon, operators),
    requireOperator: toMiddleware(createMutationGate(operators)({ isStrict: true })),
  };
  // Express tries routes in the order they are registered, so the order of the list decides which
  // of two fitting paths answers.
  for (const register of ROUTE_GROUPS) register(routes);

  // Comes after the groups, so that it can't take a path that one of them serves.
  mountWebShellSpaFallback(app, log, sendIndex);
  app.use((request, response) => {
    const error = `There is no ${request.method} ${request.path}`;
    response.status(404).json({ error, code: 'route_not_found' });
  });
  // Last, because Express passes an error only to handlers registered after the place where it
  // arose.
  app.use(createFinalErrorHandler(log));
  return { app, sockets };
}

/** A browser loads the page before it can know a token. */
function createPages(log: DaemonLog, sendIndex: RequestHandler): RequestHandler {
  const pages = express.Router();
  mountMcpAppSandbox(pages);
  mountWebShellAssets(pages, { folder: WEB_SHELL_FOLDER, log }, sendIndex);
  // A request that fits but finds no page in this router falls through to next, and so to the
  // token check.
  return (request, response, next) =>
    isPreAuthWebShellRequest(request) ? pages(request, response, next) : next();
}
