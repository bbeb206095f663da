import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import {
  isTerminalDimension,
  serveTerminalSocket,
} from '../../browser/terminals/terminalSocket.ts';
import { webTerminals } from '../../browser/terminals/webTerminalRegistry.ts';
import { RequestError } from '../../http/requestParsing.ts';
import { onSocket } from '../onSocket.ts';
import { onWorkspace } from '../onWorkspace.ts';

/** Shells on the daemon's machine, for the page in the browser. */
export function registerTerminals(routes: ServeRoutes): void {
  const options = { isStrict: true, needsTrust: true };
  onWorkspace(routes, 'post', '/terminals', options, async ({ runtime, body, response }) => {
    const { cwd, cols, rows } = body;
    if (!isTerminalDimension(cols) || !isTerminalDimension(rows)) {
      throw new RequestError('`cols` and `rows` must be whole numbers from 1 to 1000');
    }
    const terminalId = await webTerminals(runtime).create({ cwd, cols, rows });
    response.status(201);
    return { terminalId };
  });
  onWorkspace(routes, 'delete', '/terminals/:id', options, ({ runtime, params, response }) => {
    if (!webTerminals(runtime).release(params['id'] ?? '')) throw new TerminalNotFoundError();
    response.status(204).end();
  });
  onSocket(routes, '/terminals/:id', options, ({ socket, runtime, params }) =>
    serveTerminalSocket(socket, webTerminals(runtime), params['id'] ?? ''),
  );
}

class TerminalNotFoundError extends ServeError {
  override readonly name = 'TerminalNotFoundError';

  constructor() {
    super('There is no such terminal.', { status: 404, code: 'terminal_not_found' });
  }
}
