import { randomUUID } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { toolServerProgram } from '@tarn-code/testkit/mcp/toolServerProgram';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { StandInBehaviour } from '../../../../testkit/src/mcp/standInServer.mjs';
import { Config } from '../../config/config.ts';
import { WorkspaceContext } from '../../files/workspaceContext.ts';
import type { McpBudgetEvent } from '../mcpBudget.ts';
import { McpClientManager } from '../mcpClientManager.ts';
import type { MCPServerConfig } from '../mcpServerConfig.ts';
import { getMCPServerStatus } from '../mcpStatus.ts';
import { McpTransportPool, type McpTransportPoolOptions } from './mcpTransportPool.ts';
import { defaultPoolEntryOptions } from './poolEntry.ts';
import { WorkspaceMcpBudget } from './workspaceMcpBudget.ts';

const home = useTestHome();

test('two sessions share one process, each with its own tools of it', async () => {
  const pool = createPool({ drainDelayMs: 50 });
  const one = await startSession(pool, { notes: standIn() });
  const other = await startSession(pool, {
    notes: standIn({ includeTools: ['write_note'], trust: true }),
  });
  // Different `includeTools` and `trust` must not split the entry: both sessions wait on one
  // process.
  expect(countStarts()).toBe(1);
  expect(listTools(one)).toHaveLength(5);
  expect(listTools(other)).toEqual(['mcp__notes__write_note']);
  const ask = async (config: Config) =>
    (await config.getToolRegistry()?.ensureTool('mcp__notes__write_note'))?.build({});
  expect(await (await ask(one))?.getDefaultPermission()).toBe('ask');
  expect(await (await ask(other))?.getDefaultPermission()).toBe('allow');

  // `cwd` is given here because the id is built from a fingerprint of the settings: the count
  // below stays 1 only if this one equals that of the session's first start.
  const cfg = { ...standIn(), cwd: home.project };
  // The session is a subscriber already, so its view gets new settings and no second view is made:
  // 5 tools less `paint` gives 4, and the other session keeps its 1.
  await pool.acquire('notes', { ...cfg, excludeTools: ['paint'] }, one);
  expect([countStarts(), listTools(one).length, listTools(other).length]).toEqual([1, 4, 1]);

  await one.getMcpClientManager()?.disconnectServer('notes');
  expect(listTools(one)).toEqual([]);
  // Three times the drain delay of 50 ms, so a drain timer started by mistake would have closed
  // the server by now.
  await new Promise(resolve => setTimeout(resolve, 150));
  expect(getMCPServerStatus('notes')).toBe('connected');
  const result = await (await ask(other))?.execute(new AbortController().signal);
  expect(result?.returnDisplay).toContain('buy milk');

  // With the last holder gone the drain timer runs, so the status changes only after a while.
  await other.getMcpClientManager()?.disconnectServer('notes');
  await vi.waitFor(() => expect(getMCPServerStatus('notes')).toBe('disconnected'));
});

test('a server that dies comes back for all, and one that can not gives its slot back', async () => {
  const events: McpBudgetEvent[] = [];
  const budget = new WorkspaceMcpBudget({
    clientBudget: 1,
    budgetMode: 'enforce',
    onBudgetEvent: event => events.push(event),
  });
  const pool = createPool({
    budget,
    entryOptions: transport => ({
      ...defaultPoolEntryOptions(transport),
      reconnectStrategy: { kind: 'fixed', delayMs: 10 },
    }),
  });
  const broken = await startSession(pool, { broken: { command: 'no-such-program' } });
  // The failed start was shut down before the error reached the session, and that gave the only
  // slot back. The next session depends on it.
  expect([...budget.reservedSlots]).toEqual([]);
  const config = await startSession(pool, { notes: standIn() });
  await broken.reinitializeMcpServers({ other: { ...standIn(), timeout: 1 } });
  expect(events).toContainEqual(
    expect.objectContaining({
      kind: 'refused_batch',
      refusedServers: [{ name: 'other', transport: 'stdio', reason: 'budget_exhausted' }],
    }),
  );
  // Killed from outside, so the entry sees a loss that it did not cause and reconnects by itself
  // after 10 ms.
  const pid = config.getMcpClientManager()?.getClient('notes')?.getPid() ?? 0;
  process.kill(pid, 'SIGKILL');
  await vi.waitFor(() => expect(countStarts()).toBe(2));
  // The process logs its start before its tools are listed, so two starts do not yet mean
  // connected. Status and tools are set in one synchronous run, so the tools can be counted right
  // after.
  await vi.waitFor(() => expect(getMCPServerStatus('notes')).toBe('connected'));
  expect(listTools(config)).toHaveLength(5);
});

test('a session that is left does not wait for a server that never answers, and the server ends', async () => {
  const pool = createPool({});
  const config = new Config({ targetDir: home.project, sessionId: randomUUID() });
  // Reads its input and answers nothing, so the handshake hangs until it is aborted.
  const silent = { command: process.execPath, args: ['-e', 'process.stdin.resume()'] };
  const session = new AbortController();
  const acquired = pool.acquire('silent', silent, config, session.signal);
  // The abort has to hit a connection that is under way, not one that has yet to begin.
  await vi.waitFor(() => expect(pool.aggregateStatusByName('silent')).toBe('connecting'));
  session.abort(new Error('left'));
  await expect(acquired).rejects.toThrow('left');
  // No waiting is needed: `acquire` rejects only after the entry is closed and out of the map, and
  // a name without entries counts as disconnected.
  expect(pool.aggregateStatusByName('silent')).toBe('disconnected');
});

function createPool(options: Partial<McpTransportPoolOptions>): McpTransportPool {
  const pool = new McpTransportPool(new Config({ targetDir: home.project }), {
    workspaceContext: new WorkspaceContext(home.project),
    ...options,
  });
  onTestFinished(async () => {
    // A server that can't be closed in time shows up in `errors` and fails the test.
    expect(await pool.drainAll({ force: true, timeoutMs: 10_000 })).toMatchObject({ errors: [] });
  });
  return pool;
}

async function startSession(
  pool: McpTransportPool,
  mcpServers: Record<string, MCPServerConfig>,
): Promise<Config> {
  // Each session has its own id, since the pool counts holders by id: two sessions with the same
  // one would be one holder.
  const config = new Config({
    targetDir: home.project,
    readFolderTrust: () => true,
    mcpServers,
    sessionId: randomUUID(),
    factories: { mcpClientManager: it => new McpClientManager(it, { pool }) },
  });
  onTestFinished(() => config.shutdown());
  await config.initialize();
  await config.waitForMcpReady();
  return config;
}

function listTools(config: Config): string[] {
  const names = config.getToolRegistry()?.getAllToolNames() ?? [];
  return names.filter(name => name.startsWith('mcp__notes__'));
}

function countStarts(): number {
  const log = join(home.project, 'calls');
  // Splitting gives one piece more than there are matches: one start makes two pieces, so 1. No
  // file means that nothing has started yet.
  return existsSync(log) ? readFileSync(log, 'utf8').split('"started"').length - 1 : 0;
}

function standIn(more: MCPServerConfig = {}): MCPServerConfig {
  const behaviour: StandInBehaviour = { log: join(home.project, 'calls') };
  return {
    command: process.execPath,
    args: [toolServerProgram, JSON.stringify(behaviour)],
    ...more,
  };
}
