import { isAbsolute } from 'node:path';
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import type { Request, RequestHandler } from 'express';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { isTrustedLoopbackCaller } from '../../gates/mutationGate.ts';
import { sendBridgeError } from '../../http/bridgeErrorReply.ts';
import { RequestError, safeBody } from '../../http/requestParsing.ts';
import { pickDirectory } from '../../local/directoryPicker.ts';
import { openPathLocally, openTerminalLocally } from '../../local/openLocally.ts';
import { suggestFolders } from '../../local/pathSuggestions.ts';

/** The desk at which the daemon runs. */
export function registerLocalMachine({ app, daemon, requireOperator }: ServeRoutes): void {
  const answer =
    (handle: (request: Request) => Promise<object>): RequestHandler =>
    async (request, response) => {
      try {
        response.json(await handle(request));
      } catch (error) {
        const route = `${request.method} ${String(request.route?.path)}`;
        sendBridgeError(response, error, { route }, daemon.log);
      }
    };
  /** For a phone, the window would open in an empty room. */
  const openWindow = (path: string, open: (request: Request) => Promise<object>) =>
    app.post(
      path,
      requireOperator,
      answer(request => {
        if (!isTrustedLoopbackCaller(request)) throw new NotAtThisMachineError();
        return open(request);
      }),
    );

  openWindow('/local/open-path', async request => {
    await openPathLocally(readPath(request));
    return { opened: true };
  });
  openWindow('/local/open-terminal', async request => {
    await openTerminalLocally(readPath(request));
    return { opened: true };
  });
  openWindow('/workspace-directory-picker', async () => ({
    path: (await pickDirectory()) ?? null,
  }));

  app.get(
    '/workspace-path-suggestions',
    requireOperator,
    answer(async ({ query: { prefix } }) => {
      if (typeof prefix !== 'string') throw new RequestError('`prefix` is required');
      return { suggestions: await suggestFolders(prefix) };
    }),
  );
}

function readPath(request: Request): string {
  const { path } = safeBody(request);
  if (typeof path === 'string' && isAbsolute(path)) return path;
  throw new RequestError('`path` must be an absolute path');
}

class NotAtThisMachineError extends ServeError {
  override readonly name = 'NotAtThisMachineError';

  constructor() {
    super('This opens a window on the machine of the daemon, so only its own browser can ask.', {
      status: 409,
      code: 'host_only',
    });
  }
}
