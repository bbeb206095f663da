import { getServerPart } from '../mcp/tools/mcpToolNames.ts';
import type { PermissionManager } from './permissionManager.ts';
import type { PermissionDecision } from './ruleParser.ts';

/** What the rules hold back of a whole tool server holds for its documents and prompts, too. */
export function judgeServerUse(
  manager: Pick<PermissionManager, 'findMatchingDenyRule' | 'hasMatchingAskRule'> | undefined,
  server: string,
): Extract<PermissionDecision, 'allow' | 'ask' | 'deny'> {
  const anyTool = { toolName: `mcp__${getServerPart(server)}__` };
  if (manager?.findMatchingDenyRule(anyTool)) return 'deny';
  return manager?.hasMatchingAskRule(anyTool) ? 'ask' : 'allow';
}
