import { STATUS_SCHEMA_VERSION } from '@tarn-code/acp-bridge/protocol/protocolVersions';
import type { Config } from '@tarn-code/core/config/config';

/** What could not be read for a document about a state. */
export interface StatusError {
  kind: string;
  status: string;
  error: string;
}

/** What each document about a workspace begins with. */
export function describeWorkspace(config: Pick<Config, 'getTargetDir'>): {
  v: number;
  workspaceCwd: string;
} {
  return { v: STATUS_SCHEMA_VERSION, workspaceCwd: config.getTargetDir() };
}
