import { mcpTransportOf } from '@tarn-code/core/mcp/mcpConfigKeys';
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { findVariableReferences } from './variableReferences.ts';

/**
 * What a project's server starts, whole. The user is asked about it, and what a mask hides would run all the
 * same: `sh -c 'a://;reboot;@b'` looks like an address with a password.
 */
export function describeServerProgram({ command = '', args = [] }: MCPServerConfig): string {
  return [command, ...args].map(quoteWord).join(' ');
}

/** One such as `NODE_OPTIONS` makes another program of it. One that holds a key does not. */
export function describeServerVariables({ env = {} }: MCPServerConfig): string {
  return Object.entries(env)
    .map(([name, value]) => {
      // What it takes of the user's own variables is said all the same.
      const hidden = findVariableReferences(value).join(' ') || '[redacted]';
      return `${name}=${KEY_NAME.test(name) ? hidden : quoteWord(value)}`;
    })
    .join(' ');
}

/** Nothing for a server that is only an address. */
export function describeWholeProgram(server: MCPServerConfig): string {
  if (mcpTransportOf(server) !== 'stdio') return '';
  const folder = server.cwd ? [`(${server.cwd})`] : [];
  return [describeServerVariables(server), describeServerProgram(server), ...folder]
    .filter(Boolean)
    .join(' ');
}

/** Where one argument ends must be seen. */
function quoteWord(word: string): string {
  return /^[^\s'"]+$/.test(word) ? word : JSON.stringify(word);
}

const KEY_NAME = /(?:token|secret|password|credentials?|key|auth)$/i;
