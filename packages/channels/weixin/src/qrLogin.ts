/** A person scans a code with the app, and the account becomes a bot. */
import type { LoginRequest } from '@tarn-code/channel-base/channelPlugin';
import { delay } from '@tarn-code/core/utils/async/skippableDelay';
import { readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { isThisMachine } from '@tarn-code/core/utils/network/addressRanges';
import {
  type BoundedResponse,
  boundedFetch,
  expectResponse,
} from '@tarn-code/core/utils/network/boundedFetch';
import { saveAccount, type WeixinAccount } from './accountFile.ts';
import { DEFAULT_BASE_URL } from './platform.ts';

/** `tarn channel login`. A code that has expired is replaced by a new one. */
export async function loginByCode(request: LoginRequest): Promise<void> {
  const { name, config, signal, write } = request;
  // Read before the loop, so a bad address fails before any code is shown.
  const baseUrl = readBaseUrl(name, config.own['baseUrl']);
  for (;;) {
    const code = await startLogin(baseUrl, request);
    const account = await waitForLogin(baseUrl, code, signal);
    // The way out of the loop besides an error: undefined stands for an expired code and starts
    // another round.
    if (account) return saveAccount(name, account);
    write('The code has expired. Here is a new one.');
  }
}

async function startLogin(
  baseUrl: string,
  { signal, write, showCode }: LoginRequest,
): Promise<string> {
  // A failure here ends the login, while one in `waitForLogin` is passed over.
  const { ok, status, body } = await get(`${baseUrl}/ilink/bot/get_bot_qrcode?bot_type=3`, signal);
  if (!ok) throw new Error(`Failed to get QR code: HTTP ${status}`);
  const answer = parseJson(body.toString('utf8'));
  const code = readText(answer, 'qrcode');
  if (!code) throw new Error('No qrcode in response');
  const address = readText(answer, 'qrcode_img_content');
  if (address) {
    showCode(address);
    write(`QR code URL: ${address}\nScan this URL with WeChat.`);
  }
  write('Scan the QR code with WeChat to connect.');
  return code;
}

/** Nothing when the code has expired. */
async function waitForLogin(
  baseUrl: string,
  code: string,
  signal: AbortSignal,
): Promise<WeixinAccount | undefined> {
  const address = `${baseUrl}/ilink/bot/get_qrcode_status?qrcode=${encodeURIComponent(code)}`;
  // There is no limit to the number of rounds: the loop ends when the code expires or is
  // confirmed, or when the signal is aborted.
  for (;;) {
    // One that fails tells nothing: the next one may not.
    const response = await get(address, signal).catch(() => undefined);
    // The `catch` above swallows an abort like any other failure, so it has to be brought back
    // here.
    signal.throwIfAborted();
    const answer = parseJson(response?.body.toString('utf8') ?? '');
    // The field in the body decides, not the HTTP status. Any value other than the two below means
    // to ask again after a pause.
    const status = readText(answer, 'status');
    if (status === 'expired') return undefined;
    if (status === 'confirmed') {
      const token = readText(answer, 'bot_token');
      if (!token) throw new Error('Weixin has confirmed the login without a token.');
      return {
        token,
        baseUrl: chooseServer(baseUrl, readText(answer, 'baseurl')),
        botId: readText(answer, 'ilink_bot_id') ?? '',
      };
    }
    await delay(STATUS_MS, signal).promise;
  }
}

/** The token goes to the server that was asked for the code, or to another one of the same domain. */
export function chooseServer(asked: string, named: string | undefined): string {
  if (!named) return asked;
  const address = /^https?:/.test(named) ? named : `https://${named}`;
  const [from, to] = [new URL(asked), URL.canParse(address) ? new URL(address) : undefined];
  // "ilinkai.weixin.qq.com" and "other.weixin.qq.com"
  const domain = from.hostname.slice(from.hostname.indexOf('.'));
  // ".weixin.qq.com" splits into four parts, the first one empty, and passes. ".example.com" gives
  // three, so there another host is refused. The leading dot keeps "otherweixin.qq.com" from
  // matching.
  const isSameDomain = domain.split('.').length > 3 && to?.hostname.endsWith(domain);
  // The same origin may be plain http, as `readBaseUrl` allows for this machine; a different host
  // has to use https.
  if (to?.origin === from.origin || (isSameDomain && to?.protocol === 'https:')) {
    // Paths are appended with their own slash, so those at the end go. The lookbehind lets a match
    // start only at the first slash of a run, which keeps long runs cheap.
    return address.replace(/(?<!\/)\/+$/, '');
  }
  throw new Error(`The login leads to ${to?.hostname ?? 'no address'}, which is another domain.`);
}

export function readBaseUrl(channelName: string, given: unknown = DEFAULT_BASE_URL): string {
  // The default stands in for undefined alone: null or a number gives no URL and ends in the error
  // below.
  const url = typeof given === 'string' && URL.canParse(given) ? new URL(given) : undefined;
  const isSafe =
    url?.protocol === 'https:' || (url?.protocol === 'http:' && isThisMachine(url.hostname));
  if (url && isSafe) return url.href.replace(/(?<!\/)\/+$/, '');
  throw new Error(`Channel "${channelName}" field "baseUrl" must be an https address.`);
}

async function get(address: string, signal: AbortSignal): Promise<BoundedResponse> {
  const options = { timeoutMs: 40_000, maxBytes: 256 * 1024, signal };
  return expectResponse(await boundedFetch(address, options));
}

const STATUS_MS = 1_000;
