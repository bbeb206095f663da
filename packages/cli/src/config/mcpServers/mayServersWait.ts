import { existsSync } from 'node:fs';
import type { Config } from '@tarn-code/core/config/config';

/**
 * Most projects bring no tool servers, and then no further file is read for them. Without trust an
 * approval would change nothing.
 */
export function mayServersWait(
  config: Pick<Config, 'mcpServersPendingApproval' | 'isTrustedFolder' | 'getStorage'>,
): boolean {
  if (config.isTrustedFolder() === false) return false;
  const hasAgents = () => existsSync(config.getStorage().getProjectAgentsDir());
  return config.mcpServersPendingApproval.size > 0 || hasAgents();
}
