/**
 * As much of the protocol library's server as a stand-in needs, on standard input and output. Scenarios start
 * dozens of these programs, and the library takes most of a second of computing time to load.
 * Behind HTTP and sockets the stand-ins have the library itself.
 */
import { createInterface } from 'node:readline';

/** @typedef {{ id?: number | string, method?: string, params?: Record<string, unknown>, result?: unknown, error?: object }} Message */
/** @typedef {(request: Required<Pick<Message, 'params'>>, context: object) => unknown} Handler */

export class LineServer {
  /** @type {Map<string, Handler>} */
  #handlers = new Map();
  /** @type {Map<number | string, (result: unknown) => void>} */
  #questions = new Map();

  /**
   * @param {object} serverInfo
   * @param {{ capabilities: object, instructions?: string }} options
   */
  constructor(serverInfo, options) {
    this.setRequestHandler('initialize', ({ params }) => ({
      protocolVersion: params.protocolVersion,
      serverInfo,
      ...options,
    }));
    this.setRequestHandler('ping', () => ({}));
  }

  /** @param {string} method @param {Handler} handler */
  setRequestHandler(method, handler) {
    this.#handlers.set(method, handler);
  }

  /** @param {string} method @param {Handler} handler */
  setNotificationHandler(method, handler) {
    this.#handlers.set(method, handler);
  }

  listRoots() {
    const id = `question-${this.#questions.size}`;
    const answer = new Promise(resolve => this.#questions.set(id, resolve));
    send({ id, method: 'roots/list' });
    return answer;
  }

  async connect() {
    createInterface({ input: process.stdin }).on('line', line => this.#take(JSON.parse(line)));
  }

  /** @param {Message} message */
  async #take({ id, method, params = {}, result: answer }) {
    if (method === undefined) return this.#questions.get(id ?? '')?.(answer);
    const handler = this.#handlers.get(method);
    const result = await handler?.(
      { params },
      { mcpReq: { _meta: params['_meta'], notify: send } },
    );
    if (id === undefined) return;
    send(handler ? { id, result } : { id, error: { code: -32601, message: 'Method not found' } });
  }
}

/** @param {Message} message */
async function send(message) {
  process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);
}
