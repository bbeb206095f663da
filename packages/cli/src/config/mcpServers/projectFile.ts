/** The servers that a project brings along in the file that other agents read too. */
import { join } from 'node:path';
import { normalizeClaudeMcpServer } from '@tarn-code/core/extensions/convert/claude';
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { validateMcpServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { stripComments } from 'jsonc-parser';

export interface ProjectMcpServers {
  servers: Record<string, MCPServerConfig>;
  /** Missing when the file could not be read. */
  path?: string;
  errors: string[];
}

export function loadProjectMcpServers(projectRoot: string): ProjectMcpServers {
  const path = join(projectRoot, '.mcp.json');
  // Without a prototype, a server called `__proto__` is stored like any other, and a lookup of
  // `toString` finds nothing.
  const servers: Record<string, MCPServerConfig> = Object.create(null);
  let text: string;
  try {
    text = readRegularText(path);
  } catch {
    // Any failure to read counts as a project without the file: no error, and no `path`.
    return { servers, errors: [] };
  }
  let parsed: unknown;
  try {
    // `JSON.parse` rejects a byte order mark and comments, so both go first. A trailing comma is
    // still an error.
    parsed = JSON.parse(stripComments(text.replace(/^\uFEFF/, '')));
  } catch (error) {
    return { servers, path, errors: [`Failed to parse ${path}: ${getErrorMessage(error)}`] };
  }
  const declared = isRecord(parsed) ? parsed['mcpServers'] : undefined;
  if (!isRecord(declared)) {
    return { servers, path, errors: [`${path} has no "mcpServers" object`] };
  }
  const errors: string[] = [];
  for (const [name, entry] of Object.entries(declared)) {
    if (!isRecord(entry)) {
      errors.push(`${path}: server "${name}" is not an object — skipped`);
      continue;
    }
    // `scope` comes last and overrides one in the file, since gating depends on it. Each entry is
    // validated as a map of its own, so a bad server is skipped and the others stay.
    const server = { [name]: { ...normalizeClaudeMcpServer(entry), scope: 'project' } };
    if (validateMcpServerConfig(server)) Object.assign(servers, server);
    else errors.push(`${path}: server "${name}" has a member of the wrong kind — skipped`);
  }
  return { servers, path, errors };
}
