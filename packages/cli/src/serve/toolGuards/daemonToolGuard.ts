import { ToolNames } from '@tarn-code/core/tools/base/toolNames';
import { evaluateBuiltInGuard } from './gitWorktreeGuard.ts';
import type { DaemonToolGuard } from './guardRequest.ts';

export const PROMPTLESS_PROVIDER_DENIAL =
  "This call belongs to no prompt, so the tool guard can't judge it.";

/** These start agents whose calls the external guard would not be asked about. */
const EXTERNAL_GUARD_UNSUPPORTED_TOOLS: ReadonlySet<string> = new Set([
  ToolNames.AGENT,
  ToolNames.CREATE_SUB_SESSION,
  ToolNames.SEND_MESSAGE,
  ToolNames.TEAM_CREATE,
  ToolNames.WORKFLOW,
]);

/** Asked just before a tool call of a session runs. A failure means no, as the scheduler reads it. */
export function createDaemonToolGuard(externalGuard?: DaemonToolGuard): DaemonToolGuard {
  return async request => {
    if (typeof request.effectiveCwd !== 'string') {
      throw new Error('Daemon tool guard requires trusted workspace context.');
    }
    const decision = await evaluateBuiltInGuard(request);
    if (!decision.allowed || !externalGuard) return decision;
    if (request.promptId === undefined) {
      return { allowed: false, reason: PROMPTLESS_PROVIDER_DENIAL };
    }
    if (EXTERNAL_GUARD_UNSUPPORTED_TOOLS.has(request.toolName)) {
      const reason =
        'Managed external tool guard v1 does not support nested or delegated agent execution.';
      return { allowed: false, reason };
    }
    return externalGuard(request);
  };
}
