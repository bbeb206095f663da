import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { redactUrlCredentials } from '@tarn-code/core/utils/network/redactUrl';

/** How a server is reached, in one line. Of variables and headers only the names are told. */
export function summarize(
  server: Pick<MCPServerConfig, 'httpUrl' | 'url' | 'command' | 'args' | 'env' | 'headers'>,
): string {
  const details = [
    ['env', Object.keys(server.env ?? {})],
    ['headers', Object.keys(server.headers ?? {})],
  ].flatMap(([label, names]) => (names?.length ? `${label}: ${[names].flat().join(', ')}` : []));
  const transport = describeTransport(server);
  return details.length > 0 ? `${transport} [${details.join('; ')}]` : transport;
}

function describeTransport({
  httpUrl,
  url,
  command,
  args = [],
}: Parameters<typeof summarize>[0]): string {
  if (httpUrl) return `${redactUrlCredentials(httpUrl)} (http)`;
  if (url) return `${redactUrlCredentials(url)} (sse)`;
  return command
    ? `${redactUrlCredentials([command, ...args].join(' '))} (stdio)`
    : '(unknown transport)';
}
