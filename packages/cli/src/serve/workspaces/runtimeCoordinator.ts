/*
 * Keeps an agent's skills and tool servers in step with their configuration, and reports how far
 * each has come. Each of the two has a `ReconciliationLeg`, which gets callbacks for the calls to
 * the bridge and the coordinator itself, with its flags and snapshot. `ensure` warms up the bridge
 * and then prepares both legs under one time limit, while the reconcile methods only set off the
 * leg whose configuration has changed. A drain or disposal is told through the flags, and
 * `cancelDrain` has to resume the legs explicitly.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import {
  SERVE_CONTROL_EXT_METHODS,
  SERVE_STATUS_EXT_METHODS,
} from '@tarn-code/acp-bridge/protocol/extMethods';
import { STATUS_SCHEMA_VERSION } from '@tarn-code/acp-bridge/protocol/protocolVersions';
import { MCP_RESTART_TIMEOUT_MS } from '@tarn-code/acp-bridge/timeouts/mcpTimeouts';
import { withTimeLimit } from '@tarn-code/core/utils/async/timeLimit';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { hostedService } from '../services/hostedService.ts';
import { localSkillsStatus } from '../services/skills/workspaceSkillsStatus.ts';
import { type LegStatus, type Reconciliation, ReconciliationLeg } from './reconciliationLeg.ts';
import type { WorkspaceRuntime } from './workspaceRuntime.ts';

export interface RuntimeStatus {
  v: number;
  workspaceCwd: string;
  state: string;
  runtimeLive: boolean;
  runtimeEpoch: number;
  capabilities: { mcp: LegStatus; skills: LegStatus };
}

/**
 * Brings changes of skills and tool servers to the agent of a workspace, and knows whether it has them.
 * Routes that change such a configuration call it, and talk to the agent about it in no other way.
 */
export class WorkspaceRuntimeCoordinator {
  isDraining = false;
  isDisposed = false;
  private readonly runtime: WorkspaceRuntime;
  private readonly skills: ReconciliationLeg;
  private readonly mcp: ReconciliationLeg;

  constructor(runtime: WorkspaceRuntime) {
    this.runtime = runtime;
    this.skills = new ReconciliationLeg(this, {
      apply: () => this.refreshSkills(),
      // The agent reads the files by itself when it starts.
      settle: async () => {},
      nameFailure: () => 'skills_prepare_failed',
    });
    this.mcp = new ReconciliationLeg(this, {
      // `void` drops the bridge's answer. Whether the servers came up is learned afterwards, by
      // the polling in `waitForToolServers`.
      apply: async () => void (await runtime.bridge.reloadWorkspaceMcp()),
      settle: isCurrent => this.waitForToolServers(isCurrent),
      nameFailure: error =>
        error instanceof WorkspaceRuntimeStillStartingError
          ? 'mcp_prepare_timed_out'
          : 'mcp_prepare_failed',
    });
  }

  /**
   * An arrow function in a field keeps its `this` when it is handed on by itself. It reads the
   * bridge at each call, so nothing is cached here.
   */
  getSnapshot = () => this.runtime.bridge.getWorkspaceRuntimeLifecycleSnapshot();

  status(): RuntimeStatus {
    const { state, runtimeLive, runtimeEpoch } = this.getSnapshot();
    return {
      v: STATUS_SCHEMA_VERSION,
      workspaceCwd: this.runtime.workspaceCwd,
      state,
      runtimeLive,
      runtimeEpoch,
      capabilities: { mcp: this.mcp.status, skills: this.skills.status },
    };
  }

  /** Has an agent ready, with all that it needs. After a while the answer comes even so. */
  async ensure(): Promise<RuntimeStatus> {
    const { bridge } = this.runtime;
    // The bridge is warmed up before either leg asks the agent for something. The legs then run
    // side by side, and the first failure rejects the whole.
    const prepare = async () => {
      await bridge.preheat();
      await Promise.all([this.skills.prepare(), this.prepareMcp()]);
    };
    const makeError = () => new WorkspaceRuntimeStillStartingError();
    // Only the error of the time limit's own class is swallowed, and the status then shows
    // whatever has been reached. Other failures go to the caller. Nothing here cancels the
    // preparation when the limit passes.
    await withTimeLimit(prepare(), ENSURE_TIMEOUT_MS, makeError).catch(error => {
      if (!(error instanceof WorkspaceRuntimeStillStartingError)) throw error;
    });
    return this.status();
  }

  reconcileSkillsConfiguration(): Reconciliation {
    return this.skills.reconcile();
  }

  reconcileMcpConfiguration(): Reconciliation {
    return this.mcp.reconcile();
  }

  /** For a change of skills on the disk. None is read while it is half done. */
  async runManagementOperation<Result>(operation: () => Promise<Result>): Promise<Result> {
    // The operation goes through the queue of the skills leg. If it throws, the lines below are
    // skipped and the caller gets the error.
    const result = await this.skills.enqueue(operation);
    // The cached status goes first, so that it isn't served again after the change. The
    // reconciliation is only set off: the caller gets its result without waiting for the agent.
    localSkillsStatus(this.runtime).invalidate(this.runtime.workspaceCwd);
    this.reconcileSkillsConfiguration();
    return result;
  }

  /** The workspace is about to be removed. */
  beginDrain(): void {
    this.isDraining = true;
  }

  cancelDrain(): void {
    // A disposed coordinator must not come to life again. Otherwise the flag falls before the legs
    // resume, since they hold this object and can look at it.
    if (this.isDisposed) return;
    this.isDraining = false;
    this.skills.resume();
    this.mcp.resume();
  }

  dispose(): void {
    this.isDisposed = true;
  }

  private async prepareMcp(): Promise<void> {
    // A leg that is ready already needs no second initialization, but its `prepare` is called in
    // either case.
    if (this.mcp.status.state !== 'ready') await this.runtime.bridge.initializeWorkspaceMcp();
    await this.mcp.prepare();
  }

  private async refreshSkills(): Promise<void> {
    const { bridge, workspaceCwd: cwd } = this.runtime;
    const method = SERVE_CONTROL_EXT_METHODS.workspaceSkillsRefresh;
    const answer = await bridge.invokeWorkspaceCommand(method, { cwd, reason: 'all' });
    // The call can succeed although some configurations failed. An answer with `configsFailed: 2`
    // throws here; one without the member counts as 0 and passes.
    if (Number(readMember(answer, 'configsFailed') ?? 0) > 0) {
      throw new Error('Skills runtime refresh failed');
    }
  }

  private async waitForToolServers(isCurrent: () => boolean): Promise<void> {
    const { bridge } = this.runtime;
    const method = SERVE_STATUS_EXT_METHODS.workspaceMcp;
    const deadline = Date.now() + MCP_RESTART_TIMEOUT_MS;
    // The pause stands in the loop's update, so the first look comes at once and each `continue`
    // waits 500 ms. When `isCurrent` turns false the wait ends without an error. The timer doesn't
    // keep the process alive.
    for (; isCurrent(); await sleep(POLL_MS, undefined, { ref: false })) {
      const status = await bridge.requestWorkspaceStatus(method, () => {
        throw new Error('The agent has ended.');
      });
      if (status['discoveryState'] === 'in_progress') {
        // The deadline counts only while discovery is in progress: a finished answer that arrives
        // late is still accepted.
        if (Date.now() > deadline) throw new WorkspaceRuntimeStillStartingError();
        continue;
      }
      const failures = readFailures(status['servers']);
      if (failures.length > 0) throw new Error(failures.join('\n'));
      return;
    }
  }
}

export const runtimeCoordinator = hostedService(
  'runtime coordinator',
  (runtime: WorkspaceRuntime) => new WorkspaceRuntimeCoordinator(runtime),
  coordinator => coordinator.dispose(),
);

/**
 * Gives one line for each server with the status `error`, such as `files: no such command`.
 * Anything that isn't an array counts as no servers, and so as no failures.
 */
function readFailures(servers: unknown): string[] {
  return (Array.isArray(servers) ? servers : []).flatMap(server => {
    const [name, error] = [readText(server, 'name'), readText(server, 'error')];
    return readText(server, 'status') === 'error' ? `${name}: ${error}` : [];
  });
}

/**
 * A class of its own, because `ensure` and the naming of tool server failures tell "not yet" from
 * "failed" by `instanceof`.
 */
class WorkspaceRuntimeStillStartingError extends Error {
  override readonly name = 'WorkspaceRuntimeStillStartingError';

  constructor() {
    super('The agent of the workspace is not ready yet.');
  }
}

const ENSURE_TIMEOUT_MS = 30_000;
const POLL_MS = 500;
