// How long an editor waits until it can begin.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createInterface } from 'node:readline';

/**
 * Sends an editor's first requests, one after the other, and gives the time up to the last answer.
 *
 * @param {string[]} command
 * @param {{ cwd: string, env: NodeJS.ProcessEnv, requestCount: number }} options
 */
export async function measureEditor(command, { cwd, env, requestCount }) {
  const startedAt = performance.now();
  const child = spawn(process.execPath, command, { cwd, env, stdio: 'pipe' });
  const ended = once(child, 'exit');
  const requests = [
    { method: 'initialize', params: { protocolVersion: 1, clientCapabilities: {} } },
    { method: 'session/new', params: { cwd, mcpServers: [] } },
  ].slice(0, requestCount);
  /** @param {number} id */
  const send = id =>
    child.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', id, ...requests[id] })}\n`);
  let answered = 0;
  send(0);
  for await (const line of createInterface({ input: child.stdout })) {
    const { id, error } = JSON.parse(line);
    if (error) throw new Error(`${requests[id]?.method}: ${error.message}`);
    if (id !== answered) continue;
    answered++;
    if (answered === requests.length) break;
    send(answered);
  }
  const duration = performance.now() - startedAt;
  child.kill();
  await ended;
  return duration;
}
