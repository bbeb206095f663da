/*
 * Checks the order, the depth and the breadcrumbs of agents that have started each other, above
 * all where the parent links are broken or run in a circle. `node` builds an agent from its ID and
 * its parent, and `order` squeezes the resulting order into a string of IDs.
 */
import { expect, test } from 'vitest';
import {
  type AgentNode,
  computeAgentTreeInfo,
  formatParentBreadcrumb,
  reorderChildrenUnderParents,
} from './agentTree.ts';

/**
 * In the foreground unless told otherwise, since an agent counts as awaited only if
 * `isBackgrounded` is exactly false.
 */
const node = (agentId: string, parentAgentId?: string, isBackgrounded = false): AgentNode => ({
  agentId,
  isBackgrounded,
  subagentType: agentId.toUpperCase(),
  description: `does ${agentId}`,
  ...(parentAgentId !== undefined && { parentAgentId }),
});
const order = (nodes: readonly AgentNode[]) =>
  reorderChildrenUnderParents(nodes.map(agent => ({ agent })))
    .map(({ agent }) => agent.agentId)
    .join('');

test('agents stand below those that have started them, and other rows keep their places', () => {
  // The row without an agent stays at index 1, and the agents fill the places around it: `b`, then
  // `a` with its child `c`.
  const rows = [{ agent: node('c', 'a') }, {}, { agent: node('b') }, { agent: node('a') }];
  const ordered = reorderChildrenUnderParents<{ agent?: AgentNode }>(rows);
  expect(ordered.map(row => row.agent?.agentId ?? '-')).toEqual(['b', '-', 'a', 'c']);
  expect(order([node('b'), node('a')])).toBe('ba');
});

test('links that lead nowhere or in a circle end the way up, and lose no row', () => {
  // `c` names itself and counts as a root, so it comes first. `a` and `b` are reached from no root
  // and are added at the end.
  const circle = [node('a', 'b'), node('b', 'a'), node('c', 'c')];
  expect(order(circle)).toBe('cab');
  const places = computeAgentTreeInfo([...circle, node('d', 'gone'), node('e', 'd')]);
  expect(places.get('a')).toEqual({ visibleDepth: 0, orphaned: false, isUserBlocking: false });
  expect(places.get('d')).toMatchObject({ visibleDepth: 0, orphaned: true });
  expect(places.get('e')).toMatchObject({ visibleDepth: 1, orphaned: false });
  expect(formatParentBreadcrumb(circle[0]!, circle)).toBe('… › B — does b');
  expect(formatParentBreadcrumb(circle[2]!, circle)).toBe('unknown agent · no longer running');
});

test('the user waits for an agent only when everybody above it waits, too', () => {
  // `d` is in the foreground itself, but `c` above it is not, so the user does not wait for `d`.
  const agents = [node('a'), node('b', 'a'), node('c', undefined, true), node('d', 'c')];
  const places = computeAgentTreeInfo(agents);
  const blocking = agents.filter(({ agentId }) => places.get(agentId)?.isUserBlocking);
  expect(blocking.map(({ agentId }) => agentId)).toEqual(['a', 'b']);
  expect(formatParentBreadcrumb(agents[1]!, agents)).toBe('main › A — does a');
});
