import { createHash } from 'node:crypto';
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { canonicalJsonStringify } from '@tarn-code/core/utils/json/safeJson';

/** Ties an approval to what was approved: whatever a server does follows from the rest. */
export function hashMcpServerConfig(config: MCPServerConfig): string {
  const { scope: _, description: __, extensionName: ___, replacesOwn: ____, ...behaviour } = config;
  return createHash('sha256').update(canonicalJsonStringify(behaviour)).digest('hex');
}
