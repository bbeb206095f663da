import { describeError } from '@tarn-code/mcp-shared/jsonLinesLog';
import { Picture, type Tool, type ToolAnswer } from '@tarn-code/mcp-shared/tools';
import type { AppEndpoint } from './appEndpoint.ts';
import type { BridgeConfig } from './config.ts';
import { installApk } from './installApk.ts';
import { findRelayObstacle } from './relayAccess.ts';

const MAX_LOG_LINES = 2000;
const DEFAULT_LOG_LINES = 200;

/** Something that the bridge does, asked for by the relay (`op`) or by the agent (`name`). */
export interface Operation extends Tool {
  op: string;
}

export interface BridgeState {
  config: BridgeConfig;
  app: AppEndpoint;
  isRelayConnected(): boolean;
}

/** All that can be asked of the bridge, from both sides. It runs no commands. */
export function createOperations({ config, app, isRelayConnected }: BridgeState): Operation[] {
  return [
    {
      op: 'status',
      name: 'devloop_status',
      description: '查看 dev-loop 状态：relay 是否已连接、App 密钥是否就绪，以及 PeltoApp 的状态。',
      isReadOnly: true,
      inputSchema: { type: 'object', properties: {} },
      run: async () => ({
        relay_connected: isRelayConnected(),
        relay_problem: findRelayObstacle(config),
        app_secret: app.hasSecret,
        app: await app.appGet('/status').catch(error => ({ error: describeError(error) })),
      }),
    },
    {
      op: 'install',
      name: 'install_apk',
      description: '从 relay 下载一个构建并安装到手机上。安装前手机会询问用户。',
      isReadOnly: false,
      inputSchema: {
        type: 'object',
        properties: { build_id: { type: 'string', description: '构建的 id' } },
        required: ['build_id'],
      },
      run: args => installApk(config, app, args),
    },
    {
      op: 'screenshot',
      name: 'app_screenshot',
      description: '截取手机屏幕，用来检查刚安装的构建。',
      isReadOnly: true,
      inputSchema: { type: 'object', properties: {} },
      run: async () => {
        const bytes = await app.appGetBinary('/screenshot');
        return new Picture(bytes.toString('base64'), recogniseType(bytes));
      },
    },
    {
      op: 'logs',
      name: 'app_logs',
      description: `读取应用最近的日志，最多 ${MAX_LOG_LINES} 行。`,
      isReadOnly: true,
      inputSchema: {
        type: 'object',
        properties: { lines: { type: 'number', description: `默认 ${DEFAULT_LOG_LINES}` } },
      },
      run: async ({ lines }) => {
        const wanted = Math.trunc(Number(lines)) || DEFAULT_LOG_LINES;
        const count = Math.min(Math.max(wanted, 1), MAX_LOG_LINES);
        return toAnswer(await app.appGet(`/logs?lines=${count}`));
      },
    },
  ];
}

/** Answers a request of the relay: `{ id, op, … }` with the arguments beside them. */
export async function answerRequest(
  operations: readonly Operation[],
  payload: unknown,
): Promise<object> {
  const { id, op, ...args } = Object(payload);
  try {
    const operation = operations.find(each => each.op === op);
    if (!operation) throw new Error(`unknown op: ${op}`);
    return { id, ok: true, result: await operation.run(args) };
  } catch (error) {
    return { id, ok: false, error: describeError(error) };
  }
}

function recogniseType(bytes: Buffer): string {
  return bytes[0] === 0xff && bytes[1] === 0xd8 ? 'image/jpeg' : 'image/png';
}

function toAnswer(value: unknown): ToolAnswer {
  return typeof value === 'object' && value !== null ? value : String(value);
}
