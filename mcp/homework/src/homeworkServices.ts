/*
 * Talks over HTTP to two services whose addresses are read from the environment once, when the
 * module loads. Reads go through httpGet, which folds a refusal, a timeout or a lost connection
 * into null, and readRecords turns that null into a ToolFailure. createHomework throws plain
 * errors instead, which the homework tools catch and word for the model. An unset address is
 * reported by the call that needs it, so the server can still start and list its tools.
 */
import { sendRequest } from '@tarn-code/mcp-shared/httpRequest';
import { ToolFailure } from '@tarn-code/mcp-shared/tools';

const READ_TIMEOUT_MS = 2000;
const CREATE_TIMEOUT_MS = 15_000;

export const mainServerUrl = readAddress('HOMEWORK_MAIN_SERVER_URL');
export const scratchTeachingUrl = readAddress('HOMEWORK_SCRATCH_TEACHING_URL');

/** Gives the text of a successful answer, else null. */
export async function httpGet(url: string, timeoutMs = READ_TIMEOUT_MS): Promise<string | null> {
  try {
    const { status, body } = await sendRequest(url, { timeoutMs });
    return status >= 200 && status < 300 ? body.toString() : null;
  } catch {
    return null;
  }
}

/** Reads the records of a student. No answer is no proof that there are none. */
export async function readRecords(route: string, studentId: string): Promise<string> {
  const server = demandAddress(mainServerUrl, 'HOMEWORK_MAIN_SERVER_URL');
  const raw = await httpGet(`${server}${route}?studentId=${encodeURIComponent(studentId)}`);
  // A 2xx status is not enough: the body must be JSON whose success is exactly true, so
  // {"success":"true"} fails here too.
  if (raw !== null && reportsSuccess(raw)) return raw;
  const problem = raw === null ? '没有应答' : '返回了错误';
  throw new ToolFailure(`学习记录服务${problem}，无法得知学生的练习情况。请告诉老师稍后再试。`);
}

export async function createHomework(item: object): Promise<string> {
  const server = demandAddress(scratchTeachingUrl, 'HOMEWORK_SCRATCH_TEACHING_URL');
  const { status, body } = await sendRequest(`${server}/homework`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(item),
    timeoutMs: CREATE_TIMEOUT_MS,
  }).catch(error => {
    throw new Error(`教学服务没有应答 (${error.message})`);
  });
  const answer = body.toString();
  if (status >= 200 && status < 300) return answer;
  throw new Error(`教学服务拒绝了作业 (HTTP ${status} ${answer.slice(0, 200)})`);
}

function reportsSuccess(answer: string): boolean {
  try {
    return JSON.parse(answer)?.success === true;
  } catch {
    return false;
  }
}

function readAddress(variable: string): string {
  // The lookbehind lets a match begin only at the first slash of a run, so a long run inside the
  // text is not scanned again from each slash.
  return (process.env[variable] ?? '').replace(/(?<!\/)\/+$/, '');
}

function demandAddress(address: string, variable: string): string {
  if (address) return address;
  throw new ToolFailure(`未配置服务地址：缺少环境变量 ${variable}。`);
}
