import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { Express, Request } from 'express';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { createRateLimiter, createSampledLogger } from '../gates/rateLimiter.ts';
import { hostedService } from '../services/hostedService.ts';

/** In front of all routes, behind the gates. There only while the operator wants it. */
export function installRateLimiter(app: Express, daemon: ServeDaemon): void {
  if (daemon.options.rateLimit) app.use(rateLimiter(daemon).middleware);
}

/**
 * How long a caller without a token of ours has to wait; 0 lets him through. His address is that of the socket:
 * a header could name any.
 */
export function countStranger(daemon: ServeDaemon, { socket }: Pick<Request, 'socket'>): number {
  if (!daemon.options.rateLimit) return 0;
  return rateLimiter(daemon).count('mutation', `webhook:preauth:${socket.remoteAddress}`);
}

const rateLimiter = hostedService(
  'rate limiter',
  ({ options, log }: ServeDaemon) => {
    const { hostname, rateLimitWindowMs: windowMs } = options;
    return createRateLimiter({
      hostname,
      workspaceQualifiedAcpEnabled: true,
      tiers: {
        prompt: { windowMs, max: options.rateLimitPrompt },
        mutation: { windowMs, max: options.rateLimitMutation },
        read: { windowMs, max: options.rateLimitRead },
      },
      onLimitReached: (tier, key, suppressed) =>
        log.warn(`rate limit hit${suppressed > 0 ? ` (${suppressed} suppressed)` : ''}`, {
          tier,
          key: key.slice(0, 64),
        }),
      onError: (error, path) =>
        log.warn(`rate limiter error (fail-open): ${getErrorMessage(error)}`, { path }),
    });
  },
  limiter => limiter.dispose(),
);

/** Callers without the right name, page or token. Their headers and queries stay out of the log. */
export function noteRefusals(app: Express, { log }: Pick<ServeDaemon, 'log'>): void {
  const refusals = createSampledLogger((status, address, suppressed) =>
    log.info('caller refused', { status, address, suppressed }),
  );
  app.use((request, response, next) => {
    response.once('finish', () => {
      const { statusCode } = response;
      const isRefusal = statusCode === 401 || statusCode === 403;
      if (isRefusal) refusals.log(String(statusCode), request.socket.remoteAddress ?? 'unknown');
    });
    next();
  });
}
