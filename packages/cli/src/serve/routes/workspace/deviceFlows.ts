import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import type { Request, RequestHandler, Response } from 'express';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import type { DeviceFlowView } from '../../auth/deviceFlowRegistry.ts';
import { deviceFlows } from '../../auth/tarnOAuthFlow.ts';
import { sendBridgeError } from '../../http/bridgeErrorReply.ts';
import { parseClientIdHeader, RequestError, safeBody } from '../../http/requestParsing.ts';

/**
 * Signing in with a code. A client needs no session for it, and so no id that the daemon knows: before the
 * sign-in there may be no session at all.
 */
export function registerDeviceFlows({ app, daemon, requireOperator }: ServeRoutes): void {
  const { log, registry } = daemon;
  const answer =
    (handle: (request: Request, response: Response) => unknown): RequestHandler =>
    async (request, response) => {
      try {
        const result = await handle(request, response);
        if (!response.headersSent) response.set('Cache-Control', 'no-store').json(result);
      } catch (error) {
        const route = `${request.method} ${String(request.route?.path)}`;
        sendBridgeError(response, error, { route }, log);
      }
    };

  app.post(
    '/workspace/auth/device-flow',
    requireOperator,
    answer(async (request, response) => {
      const { providerId } = safeBody(request);
      const clientId = parseClientIdHeader(request);
      const flows = deviceFlows(daemon);
      if (typeof providerId !== 'string' || !flows.providerIds.includes(providerId)) {
        throw new RequestError(
          `\`providerId\` must be one of: ${flows.providerIds.join(', ')}`,
          'unsupported_provider',
        );
      }
      const { view, attached } = await flows.start(providerId, clientId);
      response.status(attached ? 200 : 201);
      return toStartBody(view, attached, clientId);
    }),
  );

  app.get(
    '/workspace/auth/device-flow/:id',
    answer(request => {
      const id = String(request.params['id']);
      const view = deviceFlows(daemon).get(id);
      if (!view) throw new DeviceFlowNotFoundError(id);
      const clientId = parseClientIdHeader(request);
      if (clientId !== view.initiatorClientId) {
        const [initiator, caller] = [view.initiatorClientId, clientId].map(it => it ?? 'anonymous');
        log.debug(
          `GET /workspace/auth/device-flow/${id} redacted verification fields — caller-clientId mismatch (initiator=${initiator}, caller=${caller})`,
        );
      }
      return toStateBody(view, clientId);
    }),
  );

  app.delete(
    '/workspace/auth/device-flow/:id',
    requireOperator,
    answer(async (request, response) => {
      const id = String(request.params['id']);
      const clientId = parseClientIdHeader(request);
      if (!(await deviceFlows(daemon).cancel(id, clientId))) throw new DeviceFlowNotFoundError(id);
      response.status(204).end();
    }),
  );

  app.get(
    '/workspace/auth/status',
    answer(() => {
      const flows = deviceFlows(daemon);
      return {
        v: 1,
        workspaceCwd: registry.primaryEntry.workspaceCwd,
        providers: [],
        pendingDeviceFlows: flows.listPending().map(({ deviceFlowId, providerId, expiresAt }) => ({
          deviceFlowId,
          providerId,
          expiresAt,
        })),
        supportedDeviceFlowProviders: flows.providerIds,
      };
    }),
  );
}

function toStartBody(view: DeviceFlowView, attached: boolean, clientId: string | undefined) {
  const { deviceFlowId, providerId, status, expiresAt = 0, intervalMs = 0 } = view;
  const shown = { deviceFlowId, providerId, status, expiresAt, intervalMs, attached };
  if (clientId !== view.initiatorClientId) return shown;
  const { userCode = '', verificationUri = '', ...rest } = pickCode(view);
  return { ...shown, userCode, verificationUri, ...rest };
}

/** Who gets the code signs the user in to an account: it is only for the client that has begun. */
function toStateBody(view: DeviceFlowView, clientId: string | undefined): object {
  if (clientId === view.initiatorClientId) return view;
  const { userCode, verificationUri, verificationUriComplete, initiatorClientId, ...shown } = view;
  return shown;
}

function pickCode({
  userCode,
  verificationUri,
  verificationUriComplete,
  initiatorClientId,
}: DeviceFlowView) {
  return {
    ...(userCode !== undefined && { userCode }),
    ...(verificationUri !== undefined && { verificationUri }),
    ...(verificationUriComplete !== undefined && { verificationUriComplete }),
    ...(initiatorClientId !== undefined && { initiatorClientId }),
  };
}

class DeviceFlowNotFoundError extends ServeError {
  override readonly name = 'DeviceFlowNotFoundError';

  constructor(id: string) {
    super(`Device-flow ${id} not found`, { status: 404, code: 'device_flow_not_found' });
  }
}
