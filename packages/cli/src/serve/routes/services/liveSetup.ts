import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import type { Request, RequestHandler, Response } from 'express';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { describeFailure, sendBridgeError } from '../../http/bridgeErrorReply.ts';
import { RequestError, safeBody } from '../../http/requestParsing.ts';
import { isLiveVoiceAvailable } from '../../live/availability.ts';
import type { LiveVoice } from '../../live/liveVoice.ts';
import { onSocket } from '../onSocket.ts';

/** Talking with the agent. What does it is loaded when a client first asks for it. */
export function registerLiveVoice(routes: ServeRoutes): void {
  const { app, daemon, requireOperator } = routes;
  const answer =
    (handle: (voice: LiveVoice, request: Request) => unknown): RequestHandler =>
    async (request, response) => {
      try {
        if (!isLiveVoiceAvailable()) throw new LiveUnsupportedError();
        const { liveVoice } = await import('../../live/liveVoice.ts');
        response.json(await handle(liveVoice(daemon), request));
      } catch (error) {
        if (sendUnavailable(response, error)) return;
        const route = `${request.method} ${request.path}`;
        sendBridgeError(response, error, { route }, daemon.log);
      }
    };

  if (isLiveVoiceAvailable()) registerHostSocket(routes);

  const readSetup = answer(({ setup }) => setup.getStatus());
  app.get('/live/setup', (request, response, next) => {
    if (isLiveVoiceAvailable()) return readSetup(request, response, next);
    return response.json({ available: false, message: UNSUPPORTED });
  });
  app.post(
    '/live/setup',
    requireOperator,
    answer(async ({ setup }, request) => {
      const { parseUpdate } = await import('../../live/setup/setupRequests.ts');
      return setup.update(parseUpdate(safeBody(request)));
    }),
  );
  app.post(
    '/live/setup/install',
    requireOperator,
    answer(({ setup }) => setup.retryInstall()),
  );
  app.post(
    '/live/setup/launch',
    requireOperator,
    answer(({ setup }) => setup.launchHost()),
  );

  app.get(
    '/live/status',
    answer(({ host }) => host.getStatus()),
  );
  app.post(
    '/live/start',
    requireOperator,
    answer((voice, request) => {
      const { mode = 'resume' } = safeBody(request);
      if (mode === 'resume' || mode === 'new') return voice.start(mode);
      throw new RequestError('`mode` must be "resume" or "new"');
    }),
  );
  app.post(
    '/live/stop',
    requireOperator,
    answer(({ host }) => host.stop()),
  );
  app.post(
    '/live/mute',
    requireOperator,
    answer(async ({ host }, request) => {
      const { parseMute } = await import('../../live/host/hostFrames.ts');
      const change = parseMute(safeBody(request));
      if (change) return host.setMute(change);
      throw new RequestError('`inputMuted` or `outputMuted` must be a boolean');
    }),
  );
}

/** Something is missing for a call. That is no fault of the daemon, and nothing for its log. */
function sendUnavailable(response: Response, error: unknown): boolean {
  const isMissing =
    error instanceof ServeError && error.status === 503 && error.retryAfterSeconds === undefined;
  if (!isMissing) return false;
  const { status, body } = describeFailure(error);
  response.status(status).json(body);
  return true;
}

/** For the companion program of this machine. No page can send the header. */
function registerHostSocket(routes: ServeRoutes): void {
  const options = { primaryPath: '/live/host', form: 'daemon', isStrict: true } as const;
  onSocket(routes, '/live/host', options, async ({ socket, request, fromLoopback }) => {
    // What it says waits until somebody listens.
    socket.pause();
    const { liveVoice } = await import('../../live/liveVoice.ts');
    const nonce = request.headers['x-tarn-daemon-nonce'];
    const isFromHere = fromLoopback && request.headers.origin === undefined;
    liveVoice(routes.daemon).attachHost(socket, isFromHere ? String(nonce ?? '') : undefined);
    socket.resume();
  });
}

class LiveUnsupportedError extends ServeError {
  constructor() {
    super(UNSUPPORTED, { status: 503, code: 'live_unsupported' });
  }
}

const UNSUPPORTED = 'Live Voice is available only on macOS.';
