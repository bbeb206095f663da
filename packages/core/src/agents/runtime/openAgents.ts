/** The agents of a session with whom its user can talk: members of a team, contestants of an arena. */
import { keepForWindow } from '../../config/sessionState.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { Listeners } from '../../utils/async/listeners.ts';
import type { AgentInteractive } from './agentInteractive.ts';

export interface OpenAgent {
  agentId: string;
  name: string;
  /** A name of a colour. */
  color?: string | undefined;
  /** What it is at, in a few words. */
  work?: string;
  agent: AgentInteractive;
  /** Says something to it as its user. False when it has ended. */
  say: (text: string) => boolean;
}

export class OpenAgents {
  private agents: readonly OpenAgent[] = [];
  private readonly listeners = new Listeners(error =>
    logger.error('A listener of the open agents failed:', error),
  );

  /** The same list until an agent comes or goes, or begins or ends something. */
  readonly get = (): readonly OpenAgent[] => this.agents;

  readonly subscribe = (listener: () => void): (() => void) => this.listeners.add(listener);

  add(added: OpenAgent): void {
    this.set([...this.agents, added]);
    added.agent.core.eventEmitter.on('status_change', () => this.set([...this.agents]));
  }

  remove(agentId: string): void {
    if (this.agents.some(agent => agent.agentId === agentId)) {
      this.set(this.agents.filter(agent => agent.agentId !== agentId));
    }
  }

  describeWork(agentId: string, work: string): void {
    this.set(this.agents.map(agent => (agent.agentId === agentId ? { ...agent, work } : agent)));
  }

  /** The next agent, or with -1 the one before; around the end, too. Without one, the first. */
  navigate(activeId: string | undefined, direction: 1 | -1): OpenAgent | undefined {
    const { agents } = this;
    const index = agents.findIndex(({ agentId }) => agentId === activeId);
    if (index < 0) return agents[0];
    return agents[(index + direction + agents.length) % agents.length];
  }

  private set(agents: readonly OpenAgent[]): void {
    this.agents = agents;
    this.listeners.tell();
  }
}

export const getOpenAgents = keepForWindow(() => new OpenAgents());

const logger = createDebugLogger('AGENTS');
