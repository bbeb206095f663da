/** Agents start others, which stand below them in the list. */
import type { BackgroundAgentEntry } from '@tarn-code/core/agents/background/backgroundTaskRegistry';
import { t } from '../../../i18n/translate.ts';

export type AgentNode = Pick<BackgroundAgentEntry, 'agentId'> &
  Partial<
    Pick<
      BackgroundAgentEntry,
      'parentAgentId' | 'parentName' | 'isBackgrounded' | 'subagentType' | 'description'
    >
  >;

interface Place {
  /** How far the row is moved in. */
  visibleDepth: number;
  /** Its parent is not in the list any more. */
  orphaned: boolean;
  /** The user's own turn waits for it. */
  isUserBlocking: boolean;
}

type Lookup = (agentId: string) => AgentNode | undefined;

/** The agents above one, the nearest first. Ends whatever the links hold. */
function ancestorChain(
  { agentId, parentAgentId }: AgentNode,
  lookup: Lookup,
): { chain: AgentNode[]; end: 'root' | 'cycle' | 'missing' } {
  const seen = new Set([agentId]);
  const chain: AgentNode[] = [];
  for (let id = parentAgentId; ; ) {
    if (id === undefined) return { chain, end: 'root' };
    if (seen.has(id)) return { chain, end: 'cycle' };
    const parent = lookup(id);
    if (!parent) return { chain, end: 'missing' };
    seen.add(id);
    chain.push(parent);
    id = parent.parentAgentId;
  }
}

export function computeAgentTreeInfo(agents: readonly AgentNode[]): ReadonlyMap<string, Place> {
  const lookup = createLookup(agents);
  return new Map(
    agents.map(agent => {
      const { chain, end } = ancestorChain(agent, lookup);
      const isAwaited = [agent, ...chain].every(({ isBackgrounded }) => isBackgrounded === false);
      const place: Place = {
        visibleDepth: end === 'cycle' ? 0 : chain.length,
        orphaned: end === 'missing' && chain.length === 0,
        isUserBlocking: end === 'root' && isAwaited,
      };
      return [agent.agentId, place];
    }),
  );
}

/** Rows without an agent keep their places. */
export function reorderChildrenUnderParents<Row extends { agent?: AgentNode }>(
  rows: readonly Row[],
): Row[] {
  const ofAgents = rows.filter(hasAgent);
  const lookup = createLookup(ofAgents.map(({ agent }) => agent));
  const isChild = ({ agentId, parentAgentId }: AgentNode) =>
    parentAgentId !== undefined && parentAgentId !== agentId && lookup(parentAgentId) !== undefined;
  const ordered = new Set<Row>();
  const add = (row: Row & { agent: AgentNode }): void => {
    if (ordered.has(row)) return;
    ordered.add(row);
    const { agentId } = row.agent;
    for (const child of ofAgents) {
      if (isChild(child.agent) && child.agent.parentAgentId === agentId) add(child);
    }
  };
  for (const row of ofAgents) if (!isChild(row.agent)) add(row);
  // Those that stand below each other only.
  for (const row of ofAgents) ordered.add(row);
  const next = ordered.values();
  return rows.map(row => (hasAgent(row) ? (next.next().value ?? row) : row));
}

/** Who has started the agent. Nothing when that was the conversation itself. */
export function formatParentBreadcrumb(
  agent: AgentNode,
  agents: readonly AgentNode[],
): string | undefined {
  if (agent.parentAgentId === undefined) return undefined;
  const { chain, end } = ancestorChain(agent, createLookup(agents));
  const [parent] = chain;
  if (!parent) {
    return `${agent.parentName ?? t('unknown agent')} · ${t('no longer running')}`;
  }
  const crumbs = chain.map(({ subagentType }) => subagentType || 'agent').reverse();
  const path = [end === 'root' ? 'main' : '…', ...crumbs].join(' › ');
  return parent.description ? `${path} — ${parent.description}` : path;
}

function createLookup(agents: readonly AgentNode[]): Lookup {
  const byId = new Map(agents.map(agent => [agent.agentId, agent]));
  return agentId => byId.get(agentId);
}

function hasAgent<Row extends { agent?: AgentNode }>(row: Row): row is Row & { agent: AgentNode } {
  return row.agent !== undefined;
}
