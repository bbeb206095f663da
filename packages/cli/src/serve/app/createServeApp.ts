import { readSecret } from '@tarn-code/core/secrets/brandSecret';
import express, { type Express } from 'express';
import { bearerAuth, singleTokenCredentials } from '../gates/bearerAuth.ts';
import { toMiddleware } from '../gates/gate.ts';
import { hostAllowlist } from '../gates/hostGate.ts';
import { isLoopbackBind } from '../gates/listenerIdentity.ts';
import { createMutationGate, type OperatorRules } from '../gates/mutationGate.ts';
import { MutableOriginAllowlist, parseAllowOriginPatterns } from '../gates/originAllowlist.ts';
import { createOriginGate } from '../gates/originGate.ts';
import { createFinalErrorHandler } from '../http/errorHandling.ts';
import { createJsonBodyParser, translateBodyErrors } from '../http/jsonBodyParser.ts';
import { installRateLimiter, noteRefusals } from '../http/rateLimiting.ts';
import { createCapabilities } from '../runner/capabilities.ts';
import { createSessionGuards } from '../sessions/sessionGuards.ts';
import { ROUTE_GROUPS } from './routeGroups.ts';
import type { ServeDaemon } from './serveDaemon.ts';

/**
 * Puts the application together. The order is the guard: a request is known to come to the right name,
 * from an allowed page and from someone with the token before anything of it is read.
 */
export function createServeApp(daemon: ServeDaemon): Express {
  const { options, log, getPort } = daemon;
  const token = daemon.token && readSecret(daemon.token);
  const operators: OperatorRules = {
    tokenConfigured: token !== undefined,
    trustedLoopbackMode: isLoopbackBind(options.hostname),
    requireAuth: options.requireAuth,
  };
  const app = express();
  app.disable('x-powered-by').disable('etag').set('query parser', 'simple');

  noteRefusals(app, daemon);
  if (daemon.telemetry) app.use(daemon.telemetry.followRequest);
  app.use(toMiddleware(hostAllowlist(options.hostname, getPort)));
  app.get('/health', (_request, response) => void response.json({ status: 'ok' }));

  const allowlist = new MutableOriginAllowlist(parseAllowOriginPatterns(options.allowOrigin));
  app.use(createOriginGate(allowlist));
  app.use(toMiddleware(bearerAuth(singleTokenCredentials(token))));
  installRateLimiter(app, daemon);

  app.use(createJsonBodyParser(), translateBodyErrors);
  app.get('/capabilities', (_request, response) => void response.json(createCapabilities(daemon)));
  const routes = {
    app,
    daemon,
    operators,
    guards: createSessionGuards(daemon, operators),
    requireOperator: toMiddleware(createMutationGate(operators)({ isStrict: true })),
  };
  for (const register of ROUTE_GROUPS) register(routes);

  app.use((request, response) => {
    const error = `There is no ${request.method} ${request.path}`;
    response.status(404).json({ error, code: 'route_not_found' });
  });
  app.use(createFinalErrorHandler(log));
  return app;
}
