/*
 * Builds a status snapshot of the language servers for a host and passes reloads on to its client.
 * The last start or reload error is kept per host object, outside the client, so a snapshot can
 * show it even when the client can't report anything. Each reload that settles overwrites that
 * error.
 */
import { keepForWindow } from '../config/sessionState.ts';

export interface LspServerCounts {
  configuredServers: number;
  readyServers: number;
  failedServers: number;
  inProgressServers: number;
  notStartedServers: number;
  servers: ReadonlyArray<{
    name: string;
    status: string;
    languages: readonly string[];
    transport?: string;
    command?: string;
    error?: string;
  }>;
  initializationError?: string;
}

export interface LspStatusSnapshot extends LspServerCounts {
  enabled: boolean;
  /** The client can't tell how its servers are. */
  statusUnavailable?: boolean;
}

export interface LspReloadResult {
  reconcile?: { failed?: readonly string[] };
}

export interface LspHost {
  isLspEnabled(): boolean;
  getLspClient():
    | {
        getStatusSnapshot?(): LspServerCounts;
        /** Reads the configuration again and starts, restarts and ends servers accordingly. */
        reinitialize?(): Promise<LspReloadResult>;
      }
    | undefined;
}

export function getLspStatusSnapshot(config: LspHost): LspStatusSnapshot {
  // When disabled, a recorded error isn't shown either.
  if (!config.isLspEnabled()) return createLspStatusSnapshot(false);
  const client = config.getLspClient();
  const snapshot = client?.getStatusSnapshot?.();
  // The recorded error comes first, then the client's own, and a missing client is named only if
  // neither exists.
  const initializationError =
    startOf(config).error ??
    snapshot?.initializationError ??
    (client ? undefined : 'LSP client is not initialized');
  // Later spreads win: the zero counts stand only where the client gives none.
  return {
    ...createLspStatusSnapshot(true),
    ...snapshot,
    ...(initializationError !== undefined && { initializationError }),
    ...(client && !snapshot && { statusUnavailable: true }),
  };
}

function createLspStatusSnapshot(enabled: boolean): LspStatusSnapshot {
  return {
    enabled,
    configuredServers: 0,
    readyServers: 0,
    failedServers: 0,
    inProgressServers: 0,
    notStartedServers: 0,
    servers: [],
  };
}

/** Takes over a changed configuration of the language servers. */
export async function reinitializeLsp(config: LspHost): Promise<LspReloadResult | undefined> {
  const client = config.getLspClient();
  // `undefined` means that no reload was tried; a recorded error then stays as it was.
  if (!config.isLspEnabled() || !client?.reinitialize) return undefined;
  try {
    const result = await client.reinitialize();
    const failed = result.reconcile?.failed ?? [];
    // A reload without failures passes `undefined` and so clears an earlier error.
    setLspInitializationError(
      config,
      failed.length > 0 ? `LSP reload partially failed: ${failed.join(', ')}` : undefined,
    );
    return result;
  } catch (error) {
    setLspInitializationError(config, error instanceof Error ? error : String(error));
    throw error;
  }
}

/** Without an error, the servers have started. */
export function setLspInitializationError(config: object, error: Error | string | undefined): void {
  // Only the message is kept, not the stack or the cause.
  startOf(config).error = error instanceof Error ? error.message : error;
}

const startOf = keepForWindow<{ error: string | undefined }>(() => ({ error: undefined }));
