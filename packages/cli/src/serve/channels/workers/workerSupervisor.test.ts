/*
 * Runs the supervisor against real child processes, whose programs are written to a temporary
 * folder by each test. One test covers a worker that dies before it is ready, the other a whole
 * life: start, request, kill, automatic restart and stop.
 */
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { rememberUsedKeys } from '@tarn-code/core/secrets/usedKeys';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { WorkerReport } from '../../../channels/worker/workerMessages.ts';
import { WorkerSupervisor } from './workerSupervisor.ts';

let folder: string;
beforeEach(() => {
  // The temporary folder can itself lie behind a link, as on macOS, so its real path is used.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'worker-')));
});
afterEach(() => rmSync(folder, { recursive: true }));

/** A worker that does what the test has written. */
function supervise(program: string): WorkerSupervisor {
  const entryScript = join(folder, 'worker.mjs');
  writeFileSync(entryScript, program);
  return new WorkerSupervisor({
    entryScript,
    baseEnv: { PATH: process.env['PATH'] },
    daemonUrl: 'http://127.0.0.1:1',
    daemonToken: undefined,
    workspaceCwd: folder,
    channels: ['a', 'b'],
    onLine() {},
    onChange() {},
    offerLoopTools: async () => {},
  });
}

test('why a worker did not start is told without its secrets', async () => {
  // Registered first, since the supervisor can only hide keys that are known as used.
  rememberUsedKeys('4711:a-token-of-a-bot');
  const supervisor = supervise('console.error("No, 4711:a-token-of-a-bot!"); process.exit(3);');
  await expect(supervisor.start()).rejects.toThrow('(code=3, signal=null). No, [redacted]!');
  expect(supervisor.snapshot()).toMatchObject({ state: 'failed', exitCode: 3 });
  // A first launch that fails is final, so no restart may be announced.
  expect(supervisor.snapshot()).not.toHaveProperty('nextRestartAt');
});

test('what is wanted while it starts is done when it is ready, and it comes back after its death', async () => {
  const reports: WorkerReport[] = [
    { type: 'startup_failures', failures: [{ channel: 'b', message: 'No token.' }] },
    { type: 'ready', pid: 1, channels: ['a'], requestedChannels: ['a', 'b'] },
  ];
  // Answers at once but reports ready only after 300 ms, which leaves time to ask while it is
  // still starting.
  const supervisor = supervise(`
    process.on('message', ({ id }) => process.send({ type: 'result', id, value: 'done' }));
    setTimeout(() => ${JSON.stringify(reports)}.forEach(report => process.send(report)), 300);
  `);
  const started = supervisor.start();
  const message = { type: 'channel_loop_mcp_message', sessionId: 's', payload: {} } as const;
  expect(await supervisor.ask(message)).toBe('done');
  await started;
  const { pid = 0, adapters } = supervisor.snapshot();
  expect(adapters).toEqual([
    { name: 'a', state: 'connected' },
    { name: 'b', state: 'error', error: 'No token.' },
  ]);
  process.kill(pid, 'SIGKILL');
  await expect.poll(() => supervisor.snapshot().state).toBe('exited');
  // The first restart waits one second and the program another 300 ms, more than the poll waits by
  // default.
  await expect.poll(() => supervisor.snapshot().state, { timeout: 10_000 }).toBe('running');
  await supervisor.stop();
  await expect(supervisor.ask(message)).rejects.toThrow('not running');
});
