/** The tokens for tool servers. */
import path from 'node:path';
import { Storage } from '../../config/storage/storage.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { StoredToken } from '../../secrets/baseTokenStorage.ts';
import { FORCE_ENCRYPTED_FILE_ENV_VAR } from '../../secrets/fileTokenStorage.ts';
import { HybridTokenStorage } from '../../secrets/hybridTokenStorage.ts';
import { writeStderrLine } from '../../utils/process/standardStreams.ts';

/** What is needed to use a token, and to get the next one. */
export interface McpTokenRecord {
  serverName: string;
  token: StoredToken;
  /** For which address the token was given: another server of the name must not get it. */
  resource: string;
  clientId: string;
  clientSecret?: string;
  tokenUrl: string;
}

export class MCPOAuthTokenStorage extends HybridTokenStorage {
  constructor() {
    super('tarn-code-mcp-oauth', {
      path: getMcpOAuthTokensPath(),
      onPlaintext: warnPlaintextTokenStorage,
    });
  }

  async getMcpRecord(serverName: string): Promise<McpTokenRecord | undefined> {
    const record = await this.getRecord(serverName);
    return record && isMcpTokenRecord(record) ? record : undefined;
  }
}

export function getMcpOAuthTokensPath(): string {
  return path.join(Storage.getGlobalTarnDir(), 'mcp-oauth-tokens.json');
}

function isMcpTokenRecord(record: object): record is McpTokenRecord {
  return ['resource', 'clientId', 'tokenUrl'].every(
    member => typeof Reflect.get(record, member) === 'string',
  );
}

/** Once for each process. */
export function warnPlaintextTokenStorage(file: string): void {
  if (hasWarned) return;
  hasWarned = true;
  const text = `MCP OAuth tokens are stored unencrypted at ${file}. Set ${FORCE_ENCRYPTED_FILE_ENV_VAR}=true to require encrypted file storage.`;
  log.warn(text);
  try {
    writeStderrLine(`Warning: ${text}`);
  } catch {
    // Nobody is there to read it.
  }
}

let hasWarned = false;

const log = createDebugLogger('MCP');
