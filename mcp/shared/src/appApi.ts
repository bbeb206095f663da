import { RequestTimeout, sendRequest } from './httpRequest.ts';
import { isRecord } from './isRecord.ts';
import { ToolFailure } from './tools.ts';

/** Where the accessibility service of the host app listens. */
export const APP_API = (process.env['DEVICE_SCREEN_API'] || 'http://127.0.0.1:8082').replace(
  /(?<!\/)\/+$/,
  '',
);

const TIMEOUT_MS = 8000;

/** Gives the parsed answer of the app, whatever its HTTP status. */
export async function apiGet(path: string): Promise<unknown> {
  const { status, body } = await sendRequest(APP_API + path, { timeoutMs: TIMEOUT_MS }).catch(
    explainFailure,
  );
  const text = body.toString();
  try {
    return JSON.parse(text);
  } catch {
    throw new ToolFailure(`App侧API返回非JSON(${status}): ${text.slice(0, 200)}`);
  }
}

/** Gives the data back, or fails with what the app says to the agent. */
export function unwrap(data: unknown): unknown {
  if (!isRecord(data) || typeof data['error'] !== 'string') return data;
  throw new ToolFailure(String(data['message'] || data['error']));
}

function explainFailure(error: unknown): never {
  if (error instanceof RequestTimeout) {
    throw new ToolFailure(
      'App侧API超时(8s)。PeltoApp可能未在前台运行,请用户先打开PeltoApp,然后重试。',
    );
  }
  if (error instanceof Error && 'code' in error && error.code === 'ECONNREFUSED') {
    throw new ToolFailure(
      `屏幕能力服务未启动(${new URL(APP_API).host} 拒绝连接)。PeltoApp可能未运行或 runtime 未就绪,请用户先打开PeltoApp,然后重试。`,
    );
  }
  throw new ToolFailure(error instanceof Error ? error.message : String(error));
}
