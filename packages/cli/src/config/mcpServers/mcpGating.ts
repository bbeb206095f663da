/** Which servers a session may use, and which have to wait for their user. */
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { isFromProject } from '@tarn-code/core/mcp/serverAdmission';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import type { Settings } from '../settingsSchema/settingsSchema.ts';
import { type ApprovalState, loadMcpApprovals } from './mcpApprovals.ts';

type Servers = Readonly<Record<string, MCPServerConfig>>;

export interface McpGating {
  /** Without a list, all are allowed. */
  allowed?: string[] | undefined;
  excluded?: string[] | undefined;
  /** Not approved by the user. */
  pending?: string[] | undefined;
}

export function recomputeMcpGating(
  settings: Settings,
  assembled: Servers,
  cwd: string,
  bootAllowed: readonly string[] | undefined,
  isYolo: boolean,
): McpGating {
  // Empty names are dropped, but a list left with nothing stays a list: `['']` becomes `[]`, which
  // allows no server, while a missing list allows all.
  const listed = settings.mcp?.allowed?.filter(Boolean);
  const excluded = settings.mcp?.excluded?.filter(Boolean) ?? [];
  // With two lists a name has to be in both: `a, b` in the settings and `b, c` from the start
  // leave `b`. Without a list in the settings, the one from the start is copied, as it is readonly
  // and the result is not.
  const allowed = bootAllowed
    ? (listed?.filter(name => bootAllowed.includes(name)) ?? [...bootAllowed])
    : listed;
  return {
    allowed,
    excluded: excluded.length > 0 ? excluded : undefined,
    pending: isYolo ? undefined : getPendingGatedMcpServers(assembled, cwd),
  };
}

/**
 * A missing `allowed` and an empty one differ, since the first allows all, so its presence is
 * compared too. For the other two lists, both mean none.
 */
export function mcpGatingEqual(one: McpGating, other: McpGating): boolean {
  // Sorts copies, so order doesn't count and the callers' lists stay as they are.
  const isSame = (a: readonly string[] = [], b: readonly string[] = []) =>
    JSON.stringify([...a].sort()) === JSON.stringify([...b].sort());
  return (
    isSame(one.excluded, other.excluded) &&
    isSame(one.pending, other.pending) &&
    (one.allowed === undefined) === (other.allowed === undefined) &&
    isSame(one.allowed, other.allowed)
  );
}

/**
 * Rejected servers count here as well as undecided ones, because neither has been approved.
 */
export function getPendingGatedMcpServers(servers: Servers, projectRoot: string): string[] {
  return findGated(servers, projectRoot, state => state !== 'approved');
}

/** Those about which the user can be asked. Who has said no is not asked again. */
export function getPromptableMcpServers(servers: Servers, projectRoot: string): string[] {
  return findGated(servers, projectRoot, state => state === 'pending');
}

function findGated(
  servers: Servers,
  projectRoot: string,
  isWanted: (state: ApprovalState) => boolean,
): string[] {
  const gated = Object.entries(servers).filter(([, server]) => isFromProject(server));
  // Ends before the approvals are read, so without gated servers a broken approvals file causes no
  // warning.
  if (gated.length === 0) return [];
  const approvals = loadMcpApprovals();
  for (const { message } of approvals.errors) {
    writeStderrLine(`Warning: MCP approvals file error: ${message}`);
  }
  return gated
    .filter(([name, server]) => isWanted(approvals.getState(projectRoot, name, server)))
    .map(([name]) => name);
}
