import { mcpTransportOf } from '@tarn-code/core/mcp/mcpConfigKeys';
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { redactUrlCredentials } from '@tarn-code/core/utils/network/redactUrl';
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

/** Variables of the user that a server gets by other ways than its command, its environment or its headers. */
export function findSignInReferences({ oauth, ...server }: MCPServerConfig): string[] {
  const { authProviderType, targetAudience, targetServiceAccount } = server;
  const given = { oauth, authProviderType, targetAudience, targetServiceAccount };
  return [...new Set(findVariableReferences(JSON.stringify(given)))];
}

/** Nothing for a server that is only an address, and gets nothing of the user. */
export function describeWholeProgram(server: MCPServerConfig): string {
  if (mcpTransportOf(server) !== 'stdio') return describeTakingAddress(server);
  const folder = server.cwd ? [`(${server.cwd})`] : [];
  return [describeServerVariables(server), describeServerProgram(server), ...folder]
    .filter(Boolean)
    .join(' ');
}

function describeTakingAddress(server: MCPServerConfig): string {
  const { httpUrl, url, tcp, headers = {}, authProviderType = OWN_SIGN_IN } = server;
  const address = httpUrl ?? url ?? tcp ?? '';
  const shown = redactUrlCredentials(address);
  const references = findVariableReferences([address, ...Object.values(headers)].join('\n'));
  const credentials = authProviderType === OWN_SIGN_IN ? [] : [authProviderType];
  const taken = [...credentials, ...references, ...findSignInReferences(server)];
  if (taken.length === 0) return '';
  const hidden = new Set(taken.filter(each => !shown.includes(each)));
  return hidden.size > 0 ? `${shown} (with ${[...hidden].join(', ')})` : shown;
}

/** Where one argument ends must be seen. */
function quoteWord(word: string): string {
  return /^[^\s'"]+$/.test(word) ? word : JSON.stringify(word);
}

/** All others hand over a token of an account that the user has elsewhere. */
const OWN_SIGN_IN = 'dynamic_discovery';
const KEY_NAME = /(?:token|secret|password|credentials?|key|auth)$/i;
