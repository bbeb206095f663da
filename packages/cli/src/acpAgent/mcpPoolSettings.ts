/** What a daemon wants of the connections that the sessions of its child share. */
import type { McpTransportKind } from '@tarn-code/core/mcp/mcpConfigKeys';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';

export function isMcpPoolWanted(env: NodeJS.ProcessEnv = process.env): boolean {
  return env['TARN_SERVE_MCP_POOL'] !== '0';
}

/** Nothing stands for the pool's own choice. */
export function parsePooledTransports(
  text = process.env['TARN_SERVE_MCP_POOLED_TRANSPORTS'],
): ReadonlySet<McpTransportKind> | undefined {
  const names = (text ?? '').split(',').map(name => name.trim().toLowerCase());
  const kinds = KINDS.filter(kind => names.includes(kind));
  return kinds.length > 0 ? new Set(kinds) : undefined;
}

const KINDS: readonly McpTransportKind[] = ['stdio', 'websocket', 'http', 'sse'];

/** How long a connection outlives the last session that has used it. */
export function parsePoolDrainMs(text = process.env['TARN_SERVE_MCP_POOL_DRAIN_MS']): number {
  if (!text) return DEFAULT_DRAIN_MS;
  const digits = text.trim();
  if (!/^\d+$/.test(digits)) {
    writeStderrLine(
      `tarn serve: TARN_SERVE_MCP_POOL_DRAIN_MS=${JSON.stringify(text)} is not a valid integer; using default ${DEFAULT_DRAIN_MS}ms.`,
    );
    return DEFAULT_DRAIN_MS;
  }
  const ms = Number(digits);
  return Number.isFinite(ms) ? Math.min(Math.max(ms, 1_000), 600_000) : DEFAULT_DRAIN_MS;
}

const DEFAULT_DRAIN_MS = 30_000;
