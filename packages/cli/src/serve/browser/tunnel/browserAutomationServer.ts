/*
 * Offers the agent of a workspace a tool server for the browser tab shared through the daemon's
 * tunnel. `ensure` and `removeIfUnused` only queue work; whether a tunnel is active and which
 * agent runs is looked up when that work's turn comes. The pid of the agent that got the server is
 * remembered, so the same agent isn't given it twice and a new one is.
 */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { ServeDaemon } from '../../app/serveDaemon.ts';
import { hostedService } from '../../services/hostedService.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import { cdpTunnel } from './cdpTunnelRegistry.ts';

/** The program that knows how to drive a browser is the operator's choice. It connects to `/cdp`. */
export function buildChromeDevToolsMcpRuntimeConfig(
  localPort: number | undefined,
  boundHost: string | undefined,
  env: NodeJS.ProcessEnv,
  log: (line: string) => void,
): object | undefined {
  // Without a real port there is no address to hand over; 0 only asks the system to choose one.
  if (localPort === undefined || !Number.isInteger(localPort) || localPort <= 0) return undefined;
  const command = env[ADAPTER_COMMAND_VARIABLE]?.trim();
  if (!command) {
    log(`set ${ADAPTER_COMMAND_VARIABLE} to enable browser automation MCP (no adapter is bundled)`);
    return undefined;
  }
  const address = `ws://${formatCdpEndpointHost(boundHost)}:${localPort}/cdp`;
  return { command, args: ['--wsEndpoint', address], alwaysLoadTools: true };
}

export function formatCdpEndpointHost(hostname: string | undefined): string {
  // Brackets are taken off first, so "[::1]" and "::1" both end up as "[::1]", and "[::]" is
  // recognised below.
  const host = (hostname ?? '').trim().replace(/^\[(.*)\]$/, '$1');
  // These mean every interface when listening but are no address to connect to, so loopback takes
  // their place.
  if (!host || host === '0.0.0.0' || host === '::') return '127.0.0.1';
  return host.includes(':') ? `[${host}]` : host;
}

/** The tools for the user's tab, as long as one is shared. */
class BrowserAutomationServer {
  private readonly runtime: WorkspaceRuntime;
  /** One change at a time: the end of one extension may meet the beginning of the next. */
  private lastChange: Promise<void> = Promise.resolve();
  /** The agent that has them. */
  private registeredWith: number | undefined;

  constructor(runtime: WorkspaceRuntime) {
    this.runtime = runtime;
  }

  /** Also when an agent has started: it doesn't know the server yet. */
  ensure(daemon: ServeDaemon, originatorClientId: string): void {
    this.change(daemon, 'add', async () => {
      const { agentPid } = this.runtime.bridge;
      // Registered with pid 100 and now running as 200, the agent is new and goes on to `add`.
      // With no agent, the undefined pid must not count as a match.
      if (agentPid !== undefined && agentPid === this.registeredWith) return;
      if (cdpTunnel(daemon).hasActive()) await this.add(daemon, originatorClientId);
    });
  }

  removeIfUnused(daemon: ServeDaemon, originatorClientId: string): void {
    this.change(daemon, 'remove', async () => {
      // A tunnel that was opened while this waited in the queue keeps the server.
      if (cdpTunnel(daemon).hasActive() || this.registeredWith === undefined) return;
      // Cleared before the call: even if the removal fails, the next `ensure` tries to add again.
      this.registeredWith = undefined;
      await this.runtime.bridge.removeRuntimeMcpServer(SERVER_NAME, originatorClientId);
    });
  }

  private async add(
    { options, getPort, log }: ServeDaemon,
    originatorClientId: string,
  ): Promise<void> {
    const { bridge } = this.runtime;
    const config = buildChromeDevToolsMcpRuntimeConfig(
      getPort(),
      options.hostname,
      process.env,
      line => log.warn(line),
    );
    // `registeredWith` stays unset, so a later `ensure` reads the settings anew.
    if (!config) return;
    if (bridge.agentPid === undefined) await bridge.preheat();
    const servers = readMember(await bridge.getWorkspaceMcpStatus(), 'servers');
    // A server of this name that was there before is left alone. As `registeredWith` isn't set,
    // `removeIfUnused` won't take it away either.
    if (Array.isArray(servers) && servers.some(each => readText(each, 'name') === SERVER_NAME)) {
      log.warn(`The shared tab is unused: there is a tool server ${SERVER_NAME} already.`);
      return;
    }
    // Read before the call: should the agent be replaced meanwhile, the old pid is recorded and
    // the next `ensure` adds the server to the new one.
    const { agentPid } = bridge;
    await bridge.addRuntimeMcpServer(SERVER_NAME, config, originatorClientId);
    this.registeredWith = agentPid;
  }

  private change(daemon: ServeDaemon, verb: string, work: () => Promise<void>): void {
    // The `catch` belongs to the stored promise. If that stayed rejected, `then` would skip all
    // later changes.
    this.lastChange = this.lastChange.then(work).catch(error => {
      const reason = getErrorMessage(error);
      daemon.log.warn(`failed to ${verb} ${SERVER_NAME} runtime MCP: ${reason}`);
    });
  }
}

export const browserAutomationServer = hostedService(
  'browser automation',
  (runtime: WorkspaceRuntime) => new BrowserAutomationServer(runtime),
);

const SERVER_NAME = 'browser-automation';
const ADAPTER_COMMAND_VARIABLE = 'TARN_BROWSER_MCP_COMMAND';
