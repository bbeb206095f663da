/** How the tool servers of this process are. All sessions in it see the same entries. */
import { redactUrlCredentials } from '../utils/network/redactUrl.ts';

export const MCPServerStatus = {
  CONNECTED: 'connected',
  CONNECTING: 'connecting',
  DISCONNECTED: 'disconnected',
} as const;
export type MCPServerStatus = (typeof MCPServerStatus)[keyof typeof MCPServerStatus];

export const MCPDiscoveryState = {
  NOT_STARTED: 'not_started',
  IN_PROGRESS: 'in_progress',
  COMPLETED: 'completed',
} as const;
export type MCPDiscoveryState = (typeof MCPDiscoveryState)[keyof typeof MCPDiscoveryState];

/** Without a status, the entry of the server is gone. */
export type McpStatusListener = (server: string, status?: MCPServerStatus) => void;

interface Entry {
  status: MCPServerStatus;
  lastError?: string;
}

const entries = new Map<string, Entry>();
const listeners = new Set<McpStatusListener>();
let discoveryState: MCPDiscoveryState = MCPDiscoveryState.NOT_STARTED;

export function getMCPServerStatus(server: string): MCPServerStatus {
  return entries.get(server)?.status ?? MCPServerStatus.DISCONNECTED;
}

export function getAllMCPServerStatuses(): Map<string, MCPServerStatus> {
  return new Map([...entries].map(([server, { status }]) => [server, status]));
}

/** Why the server could not be reached the last time; nothing once it could. */
export function getMCPServerLastError(server: string): string | undefined {
  return entries.get(server)?.lastError;
}

/** For one line: what went wrong, and the line in which the server says most about it. */
export function summarizeServerError(error: string): string {
  const lines = error.split('\n').map(line => line.trim());
  const [first = '', ...said] = lines.filter(line => line && !NOTHING_SAID.test(line));
  const reason = said.find(line => /\berror\b/i.test(line)) ?? said.at(-1);
  return reason ? `${first}: ${reason}` : first;
}

/** Where a program was when it failed, and what it was run by. */
const NOTHING_SAID = /^(?:at |File "|Node\.js v|[\^~]+$)/;

export function updateMCPServerStatus(
  server: string,
  status: MCPServerStatus,
  lastError?: string,
): void {
  const before = entries.get(server);
  // Addresses can hold keys, and many places show the error.
  const error = lastError === undefined ? before?.lastError : redactUrlCredentials(lastError);
  const kept = status === MCPServerStatus.CONNECTED ? undefined : error;
  entries.set(server, { status, ...(kept ? { lastError: kept } : {}) });
  if (before?.status !== status || before.lastError !== kept) tell(server, status);
}

export function removeMCPServerStatus(server: string): void {
  if (entries.delete(server)) tell(server);
}

export function addMCPStatusChangeListener(listener: McpStatusListener): void {
  listeners.add(listener);
}

export function removeMCPStatusChangeListener(listener: McpStatusListener): void {
  listeners.delete(listener);
}

export function getMCPDiscoveryState(): MCPDiscoveryState {
  return discoveryState;
}

export function setMCPDiscoveryState(state: MCPDiscoveryState): void {
  discoveryState = state;
}

function tell(server: string, status?: MCPServerStatus): void {
  for (const listener of [...listeners]) listener(server, status);
}
