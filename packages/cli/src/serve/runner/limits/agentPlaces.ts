/*
 * Admits agent processes against the daemon's memory budget and keeps count of those that run. A
 * start asks the heap policy first, takes a place, launches the agent and then compares its
 * version with the daemon's own. The place is given back when the launch fails or the agent exits.
 * A refusal becomes a 503 error that names workspaces whose agents could be ended.
 */
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import type { AgentChild } from '@tarn-code/acp-bridge/process/agentChild';
import { readText } from '@tarn-code/core/utils/json/members';
import { getCliVersion } from '../../../utils/version.ts';
import type { ServeDaemon } from '../../app/serveDaemon.ts';
import { noteProgramUpdate, ProgramUpdatedError } from '../../http/programUpdate.ts';
import { hostedService } from '../../services/hostedService.ts';
import { type ChildHeapPolicy, createChildHeapPolicy } from './childHeapPolicy.ts';
import { type DaemonMemoryBudget, resolveDaemonMemoryBudget } from './memoryBudget.ts';

/** The agents of all workspaces. None starts for which the machine has no memory. */
export class AgentPlaces {
  readonly budget: DaemonMemoryBudget;
  readonly heapPolicy: ChildHeapPolicy;
  /**
   * Includes agents that are still starting, not just those that are up.
   */
  private running = 0;
  private readonly daemon: ServeDaemon;

  constructor(daemon: ServeDaemon) {
    this.daemon = daemon;
    this.budget = resolveDaemonMemoryBudget(daemon.options.memoryBudgetMb);
    this.heapPolicy = createChildHeapPolicy(this.budget, daemon.options.childHeap);
  }

  /** Counts the agent from its start to its end. */
  async start(workspaceCwd: string, start: () => Promise<AgentChild>): Promise<AgentChild> {
    const { log } = this.daemon;
    if (this.heapPolicy.decide(this.running + 1).refuse) throw this.describeRefusal(workspaceCwd);
    // Taken before the first await, so that starts at the same moment see each other. With room
    // for two and one running, the first caller makes it 2 and the second asks for 3 and is
    // refused.
    this.running++;
    let agent: AgentChild;
    try {
      agent = await start();
    } catch (error) {
      this.running--;
      throw error;
    }
    const { pid } = agent;
    log.info('agent started', { workspaceCwd, agentPid: pid });
    // Attached before the version check, because an agent killed there must also give back its
    // place. After a successful launch this is the one spot that lowers the count.
    void agent.exited.then(exit => {
      this.running--;
      log.info('agent ended', { workspaceCwd, agentPid: pid, ...exit });
    });
    await this.checkVersion(agent);
    return agent;
  }

  /** An update may have put another version into the place of the program that runs. */
  private async checkVersion(agent: AgentChild): Promise<void> {
    // An agent that reports no version is accepted; only a version that differs leads to the kill.
    const version = readText(agent.capabilities.agentInfo, 'version');
    if (version === undefined || version === getCliVersion()) return;
    await agent.kill();
    noteProgramUpdate();
    throw new ProgramUpdatedError();
  }

  private describeRefusal(workspaceCwd: string): MemoryBudgetExhaustedError {
    // The caller's own workspace is left out, as are those without a running agent, since closing
    // sessions there would free no memory for this start.
    const others = this.daemon.registry
      .listManaged()
      .filter(
        ({ bridge, workspaceCwd: cwd }) => bridge.agentPid !== undefined && cwd !== workspaceCwd,
      )
      .map(runtime => runtime.workspaceCwd);
    return new MemoryBudgetExhaustedError(this.budget.childPoolMb, others);
  }
}

export const agentPlaces = hostedService(
  'places of agents',
  (daemon: ServeDaemon) => new AgentPlaces(daemon),
);

class MemoryBudgetExhaustedError extends ServeError {
  override readonly name = 'MemoryBudgetExhaustedError';

  constructor(childPoolMb: number, workspaces: readonly string[]) {
    // With no other workspace to close, only a larger budget can help.
    const advice =
      workspaces.length > 0
        ? `Close the sessions of one of these workspaces first: ${workspaces.join(', ')}.`
        : 'Start the daemon with a higher --memory-budget-mb.';
    super(`There is no memory for another agent: all may take ${childPoolMb} MB. ${advice}`, {
      status: 503,
      code: 'memory_budget_exhausted',
      fields: { workspaces },
      retryAfterSeconds: 30,
    });
  }
}
