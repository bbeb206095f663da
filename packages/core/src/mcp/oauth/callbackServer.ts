/** Waits for the browser that comes back from a sign-in. */
import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import { hasErrorCode } from '../../utils/errors/errors.ts';

export const OAUTH_REDIRECT_PORT = 7777;
export const OAUTH_REDIRECT_PATH = '/oauth/callback';

export interface OAuthCallback {
  redirectUri: string;
  /** Gives the code that the server has sent along. */
  waitForCode(state: string, signal: AbortSignal): Promise<string>;
  close(): void;
}

/** Only this machine can reach it. Without an address of its own it takes any free port. */
export async function openCallbackServer(redirectUri?: string): Promise<OAuthCallback> {
  const configured = redirectUri === undefined ? undefined : new URL(redirectUri);
  const server = createServer();
  const port = Number(configured?.port || (configured ? 80 : OAUTH_REDIRECT_PORT));
  try {
    await listen(server, port);
  } catch (error) {
    if (configured || !hasErrorCode(error, 'EADDRINUSE', 'EACCES')) throw error;
    await listen(server, 0);
  }
  const address = server.address();
  const actualPort = typeof address === 'object' && address ? address.port : port;
  const pathname = configured?.pathname ?? OAUTH_REDIRECT_PATH;
  return {
    redirectUri: redirectUri ?? `http://localhost:${actualPort}${OAUTH_REDIRECT_PATH}`,
    waitForCode: (state, signal) => waitForCode(server, pathname, state, signal),
    close: () => {
      server.close();
      server.closeAllConnections();
    },
  };
}

async function listen(server: Server, port: number): Promise<void> {
  server.listen(port, '127.0.0.1');
  await once(server, 'listening');
}

function waitForCode(
  server: Server,
  pathname: string,
  state: string,
  signal: AbortSignal,
): Promise<string> {
  return new Promise((resolve, reject) => {
    signal.throwIfAborted();
    signal.addEventListener('abort', () => reject(signal.reason), { once: true });
    server.on('request', (request, response) => {
      // Any page can ask for anything here, also for what is no address, such as `//`.
      const [path, query] = (request.url ?? '').split('?', 2);
      const answer = (status: number, text: string) => {
        response.writeHead(status, { 'content-type': 'text/html; charset=utf-8' });
        response.end(`<!doctype html><title>Tarn Code</title><p>${text}</p>`);
      };
      if (path !== pathname) return answer(404, 'There is nothing here.');
      const {
        code,
        error,
        error_description: details,
        state: given,
      } = Object.fromEntries(new URLSearchParams(query));
      // Only who knows the state comes from our sign-in.
      if (given !== state) return answer(400, 'This does not belong to the sign-in that is open.');
      if (!code) {
        answer(400, 'The sign-in has failed. You can close this window.');
        return reject(
          new Error(`The server refused the sign-in: ${details ?? error ?? 'no code'}`),
        );
      }
      answer(200, 'You are signed in. You can close this window.');
      resolve(code);
    });
  });
}
