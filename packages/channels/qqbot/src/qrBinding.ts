/** Binds a bot to a channel: its owner scans a code with the app, and the platform hands out the secret. */
import { createDecipheriv, randomBytes } from 'node:crypto';
import type { LoginRequest } from '@tarn-code/channel-base/channelPlugin';
import { delay } from '@tarn-code/core/utils/async/skippableDelay';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { boundedFetch, expectResponse } from '@tarn-code/core/utils/network/boundedFetch';
import { type BotCredentials, getCredsFilePath, saveCredentials } from './credentials.ts';
import { BIND_ORIGIN, BIND_PAGE_PATH, BindStatus } from './platform.ts';

/** `tarn channel login`. */
export async function bindByCode({ name, signal, write, showCode }: LoginRequest): Promise<void> {
  const { appId, appSecret } = await waitForBinding(signal, {
    onQrDisplayed(url) {
      showCode(url);
      write(url);
      write('请使用手机 QQ 扫描上方二维码，完成机器人绑定。\n');
    },
    onQrExpired: () => write('二维码已过期，正在刷新…\n'),
  });
  // Reached only with a deciphered secret: a cancel or a failure throws above, so nothing is
  // written then.
  saveCredentials(getCredsFilePath(name), appId, appSecret);
}

interface BindingListener {
  onQrDisplayed: (url: string) => void;
  onQrExpired: () => void;
}

/** A code that has expired is replaced by a new one. */
export async function waitForBinding(
  signal: AbortSignal,
  { onQrDisplayed, onQrExpired }: BindingListener,
): Promise<BotCredentials> {
  // Each round makes a new task with a new key, so a secret is always deciphered with the key its
  // own task was created with.
  for (;;) {
    if (signal.aborted) throw new Error('已取消');
    // A failure here ends the whole binding, whereas a failed poll is only tried again.
    const { taskId, key } = await createBindTask(signal).catch(error => {
      throw new Error(`获取绑定任务失败: ${getErrorMessage(error)}`, { cause: error });
    });
    onQrDisplayed(buildQrUrl(taskId));
    const result = await waitForBindResult(taskId, key, signal);
    if (result !== 'expired') return result;
    onQrExpired();
  }
}

function buildQrUrl(taskId: string): string {
  const url = new URL(BIND_PAGE_PATH, BIND_ORIGIN);
  url.searchParams.set('task_id', taskId);
  url.searchParams.set('source', 'tarn-code');
  return url.href;
}

async function createBindTask(signal: AbortSignal): Promise<{ taskId: string; key: string }> {
  // 32 bytes are the key length AES-256 needs. The platform gets the key with the task, and the
  // caller keeps it in memory to decipher the secret later.
  const key = randomBytes(32).toString('base64');
  const data = await postBindRequest('/lite/create_bind_task', { key }, signal);
  const taskId = readText(data, 'task_id');
  if (!taskId) throw new Error('create_bind_task: missing task_id');
  return { taskId, key };
}

async function waitForBindResult(
  taskId: string,
  key: string,
  signal: AbortSignal,
): Promise<BotCredentials | 'expired'> {
  for (;;) {
    // One that fails tells nothing: the next one may not.
    const data = await postBindRequest('/lite/poll_bind_result', { task_id: taskId }, signal).catch(
      () => undefined,
    );
    // This has to follow the request: the catch above also swallows the error of an aborted one,
    // and without this check the loop would go on polling after a cancel.
    if (signal.aborted) throw new Error('已取消');
    const status = readMember(data, 'status');
    if (status === BindStatus.EXPIRED) return 'expired';
    if (status === BindStatus.COMPLETED) {
      const secret = String(readMember(data, 'bot_encrypt_secret') ?? '');
      const appId = String(readMember(data, 'bot_appid') ?? '');
      return { appId, appSecret: decipherSecret(secret, key) };
    }
    // A rejected wait is ignored, since a cancel is reported by the check after the next request.
    await delay(POLL_MS, signal).promise.catch(() => {});
  }
}

/** Nonce, text and tag of AES-256-GCM, one behind the other. */
function decipherSecret(enciphered: string, key: string): string {
  // The first 12 bytes are the nonce, the last 16 the tag. Of 60 bytes, `subarray(12, -16)` leaves
  // 32 of enciphered text.
  const bytes = Buffer.from(enciphered, 'base64');
  const decipher = createDecipheriv(
    'aes-256-gcm',
    Buffer.from(key, 'base64'),
    bytes.subarray(0, 12),
  );
  // The tag must be set before `final()`, which throws when key, text and tag don't fit together,
  // so no altered secret is returned.
  decipher.setAuthTag(bytes.subarray(-16));
  return Buffer.concat([decipher.update(bytes.subarray(12, -16)), decipher.final()]).toString();
}

/**
 * Returns only the `data` of an answer that has both HTTP status 200 and `retcode` 0; anything
 * else throws. The signal and the limits on time and size hold for each request alone, not for the
 * whole wait.
 */
async function postBindRequest(path: string, body: object, signal: AbortSignal): Promise<unknown> {
  const response = expectResponse(
    await boundedFetch(`${BIND_ORIGIN}${path}`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Accept: 'application/json' },
      body: JSON.stringify(body),
      timeoutMs: 10_000,
      maxBytes: 64 * 1024,
      signal,
    }),
  );
  if (response.status !== 200) throw new Error(`HTTP ${response.status} from ${path}`);
  const answer = parseJson(response.body.toString('utf8'));
  if (readMember(answer, 'retcode') !== 0) {
    // Without a message from the platform the path names the call: '/lite/poll_bind_result' gives
    // 'poll_bind_result failed'.
    throw new Error(readText(answer, 'msg') || `${path.slice('/lite/'.length)} failed`);
  }
  return readMember(answer, 'data');
}

/**
 * Milliseconds between the end of one poll and the start of the next.
 */
const POLL_MS = 2_000;
