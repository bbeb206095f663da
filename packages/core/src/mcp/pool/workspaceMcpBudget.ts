import { createDebugLogger } from '../../log/debugLogger.ts';
import { McpBudget } from '../mcpBudget.ts';
import type { McpTransportKind } from '../mcpConfigKeys.ts';

/** Limits how many different servers a workspace may hold, whatever the number of its sessions. */
export class WorkspaceMcpBudget extends McpBudget {
  override recordRefusal(server: string, transport: McpTransportKind): void {
    if (this.mode !== 'enforce') return;
    log.warn(
      `MCP server '${server}' refused at pool acquire (budget exhausted, budget=${this.clientBudget}, mode=${this.mode})`,
    );
    super.recordRefusal(server, transport);
  }

  /** The refusals of the round before are told until the next one begins. */
  override runPass<Result>(pass: () => Promise<Result>): Promise<Result> {
    if (this.passDepth === 0) this.refused.clear();
    return super.runPass(pass);
  }
}

const log = createDebugLogger('MCP');
