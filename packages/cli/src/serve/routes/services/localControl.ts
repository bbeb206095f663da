import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import type { Request, Response } from 'express';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { listenerIdentityOf } from '../../gates/listenerIdentity.ts';
import { sendBridgeError } from '../../http/bridgeErrorReply.ts';
import { safeBody } from '../../http/requestParsing.ts';
import { listLanCandidates } from '../../local/lanAddress.ts';
import { type LocalControlStatus, localControlService } from '../../local/localControlService.ts';
import { parseOptionalText } from '../../sessions/sessionRequestParsing.ts';

/** The user opens the daemon to a phone, and shuts it out again. A phone can't let in others. */
export function registerLocalControl(routes: ServeRoutes): void {
  const { app, sockets, daemon, requireOperator } = routes;
  const answer =
    (handle: (request: Request) => Promise<LocalControlStatus>) =>
    async (request: Request, response: Response) => {
      try {
        if (listenerIdentityOf(request).kind !== 'primary') throw new NotFromHereError();
        response.set('Cache-Control', 'no-store').json(await withUiData(await handle(request)));
      } catch (error) {
        sendEnableError(response, error, request, routes);
      }
    };
  app
    .route('/local-control')
    .all(requireOperator)
    .get(answer(async () => localControlService(daemon).status))
    .post(
      answer(request => {
        const body = safeBody(request);
        const address = parseOptionalText(body, 'address');
        const target = parseOptionalText(body, 'target');
        return localControlService(daemon).enable({ app, sockets }, { address, target });
      }),
    )
    .delete(
      answer(async () => {
        await localControlService(daemon).disable();
        return { enabled: false };
      }),
    );
}

/** What the page shows: the code for the phone's camera, and which networks there are. */
async function withUiData(status: LocalControlStatus): Promise<object> {
  const interfaces = listLanCandidates();
  if (!status.enabled) return { ...status, interfaces };
  const { renderUnicodeCompact } = await import('uqr');
  const qrText = renderUnicodeCompact(status.url, { ecc: 'Q' }).trimEnd();
  return { ...status, qrText, interfaces };
}

function sendEnableError(
  response: Response,
  error: unknown,
  { method }: Request,
  { daemon: { log } }: ServeRoutes,
): void {
  const known =
    error instanceof ServeError
      ? error
      : new ServeError(error instanceof Error ? error.message : String(error), {
          status: 500,
          code: 'local_control_enable_failed',
        });
  sendBridgeError(response, known, { route: `${method} /local-control` }, log);
}

class NotFromHereError extends ServeError {
  override readonly name = 'NotFromHereError';

  constructor() {
    super('Only this machine may let other devices in.', { status: 403, code: 'host_only' });
  }
}
