import {
  type HttpAnswer,
  type RequestOptions,
  sendRequest,
} from '@tarn-code/mcp-shared/httpRequest';
import { describeError } from '@tarn-code/mcp-shared/jsonLinesLog';
import { ToolFailure } from '@tarn-code/mcp-shared/tools';

const JSON_TIMEOUT_MS = 15_000;
const BINARY_TIMEOUT_MS = 20_000;
const address = (process.env['DEVLOOP_APP_URL'] || 'http://127.0.0.1:8083').replace(
  /(?<!\/)\/+$/,
  '',
);

/** The dev-loop service of the host app, which knows its callers by a secret. */
export class AppEndpoint {
  private readonly secret: string;

  constructor(secret: string) {
    this.secret = secret;
  }

  get hasSecret(): boolean {
    return this.secret !== '';
  }

  async appGet(path: string, timeoutMs = JSON_TIMEOUT_MS): Promise<unknown> {
    const { body } = await this.get(path, timeoutMs);
    return JSON.parse(body.toString());
  }

  async appGetBinary(path: string, timeoutMs = BINARY_TIMEOUT_MS): Promise<Buffer> {
    return (await this.get(path, timeoutMs)).body;
  }

  /** Has the app ask its user whether it may install the package. */
  async install(path: string): Promise<object> {
    const { status, body } = await this.request('/install', {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ path }),
      timeoutMs: JSON_TIMEOUT_MS,
    });
    const answer = parseObject(body.toString());
    if (isSuccess(status)) return answer;
    throw new ToolFailure(`install intent failed: HTTP ${status} ${JSON.stringify(answer)}`);
  }

  private async get(path: string, timeoutMs: number): Promise<HttpAnswer> {
    const answer = await this.request(path, { timeoutMs });
    if (isSuccess(answer.status)) return answer;
    const text = answer.body.toString().slice(0, 200);
    throw new ToolFailure(`app api ${path}: HTTP ${answer.status} ${text}`);
  }

  private async request(path: string, options: RequestOptions): Promise<HttpAnswer> {
    const headers = { ...options.headers, 'X-DevLoop-Key': this.secret };
    try {
      return await sendRequest(address + path, { ...options, headers });
    } catch (error) {
      throw new ToolFailure(describeFailure(path, error));
    }
  }
}

export function isSuccess(status: number): boolean {
  return status >= 200 && status < 300;
}

/** An answer that is no JSON object counts as an empty one. */
function parseObject(text: string): object {
  try {
    return Object(JSON.parse(text));
  } catch {
    return {};
  }
}

function describeFailure(path: string, error: unknown): string {
  if (error instanceof Error && 'code' in error && error.code === 'ECONNREFUSED') {
    return `dev-loop 服务未启动(${new URL(address).host} 拒绝连接)。请用户先打开PeltoApp,然后重试。`;
  }
  return `app api ${path}: ${describeError(error)}`;
}
