import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { ToolBlock } from '../../../daemonClient/transcript/transcriptState.ts';

export interface McpAppResult {
  serverName: string;
  resourceUri: string;
  /** From where it may load things, as its server has declared it. */
  csp: unknown;
}

/** The user interface that a tool brings along, in place of its text. */
export function readMcpApp({ rawOutput, status }: ToolBlock): McpAppResult | undefined {
  if (status !== 'completed' || readText(rawOutput, 'type') !== 'mcp_app') return undefined;
  const serverName = readText(rawOutput, 'serverName');
  const resourceUri = readText(rawOutput, 'resourceUri');
  return serverName && resourceUri
    ? { serverName, resourceUri, csp: readMember(rawOutput, 'csp') }
    : undefined;
}

/** The same daemon under its other name of this machine: there, an app can't touch the page. */
export function findSandboxOrigin({ protocol, hostname, port }: Location): string | undefined {
  const other = { localhost: '127.0.0.1', '127.0.0.1': 'localhost' }[hostname];
  return other && `${protocol}//${other}${port && `:${port}`}`;
}
