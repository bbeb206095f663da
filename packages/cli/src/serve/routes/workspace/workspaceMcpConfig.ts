/*
 * Reads and changes the MCP servers in the settings of a workspace: it lists them by scope, sets
 * or removes one, and switches one on or off. Each route exists in a primary form, whose usual
 * scope is the user, and in a qualified form, whose usual scope is the workspace. A change is
 * first persisted, with the open check repeated after it, and then followSettingsChange is told
 * the new value and which client caused it.
 */
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { hashMcpServerConfig } from '../../../config/mcpServers/configHash.ts';
import { excludeServer, includeServer } from '../../../config/mcpServers/excludedServers.ts';
import { loadGatedServers } from '../../../config/mcpServers/gatedServers.ts';
import { redactMcpServers } from '../../../config/mcpServers/redactedServers.ts';
import { SettingScope } from '../../../config/settings/settings.ts';
import { describeWholeProgram } from '../../../text/serverProgram.ts';
import type { ServeDaemon } from '../../app/serveDaemon.ts';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { RequestError } from '../../http/requestParsing.ts';
import { openWorkspaceSettings, persistEntry } from '../../services/settings/persistSettings.ts';
import { followSettingsChange } from '../../services/settings/settingsChanges.ts';
import {
  assertServerName,
  prepareServersWrite,
  readEffectiveValue,
  readPublicValue,
  WIRE_SCOPES,
  type WireScope,
} from '../../services/settings/settingsWrites.ts';
import { onWorkspace, type WorkspaceCall } from '../onWorkspace.ts';
import { readNewServerName } from './workspaceMcpControl.ts';
import { readWritableScope } from './workspaceSettings.ts';

/** The tool servers of the settings: those of the user by the short paths, those of a project by its name. */
export function registerWorkspaceMcpConfigRoutes(routes: ServeRoutes): void {
  const { daemon } = routes;
  const isStrict = true;
  const change = async (call: WorkspaceCall, scope: WireScope, isSet: boolean) => {
    const { runtime, params, body, clientId, assertOpen } = call;
    const stored = openWorkspaceSettings(runtime).forScope(WIRE_SCOPES[scope]).originalSettings;
    const given = params['name'];
    // Must be found out before the write, as it decides how the name is checked and what a removal
    // reports. Object.hasOwn keeps a name such as "constructor" from counting as known.
    const isKnown = Object.hasOwn(stored.mcpServers ?? {}, given ?? '');
    // Only a name about to be added goes through readNewServerName. One that is already stored, or
    // is to be removed, gets the plain check, so the rules for new names do not stand in the way
    // of existing servers.
    const name = isKnown || !isSet ? assertServerName(given) : readNewServerName(given);
    const { config } = body;
    if (isSet && !isRecord(config)) throw new RequestError('`config` must be an object');
    const operation = isSet ? ('set' as const) : ('remove' as const);
    const write = prepareServersWrite(WIRE_SCOPES[scope], config, { operation, name });
    const settings = await persistEntry(runtime, write, assertOpen);
    assertOpen();
    // Taken from the settings after the write and not from the request, so the client and the
    // listeners get the public form of what is stored.
    const servers = readPublicValue(settings, WIRE_SCOPES[scope], 'mcpServers');
    await followSettingsChange(daemon, runtime, {
      scope,
      key: 'mcpServers',
      value: servers,
      originatorClientId: clientId,
    });
    const server = isRecord(servers) && Object.hasOwn(servers, name) ? servers[name] : undefined;
    // Removing a name that was not there is no error: it is answered with `removed: false`. A
    // config that is undefined drops out of the JSON.
    return { name, scope, ...(isSet ? { config: server } : { removed: isKnown }) };
  };

  for (const forms of ['primary', 'qualified'] as const) {
    const usualScope = forms === 'primary' ? 'user' : 'workspace';
    onWorkspace(routes, 'get', '/config/mcp/servers', { forms }, ({ runtime }) => {
      const settings = openWorkspaceSettings(runtime);
      const { user, workspace } = settings;
      // Without trust no gated servers are loaded, so `hashes` and `programs` are then empty
      // objects.
      const gated = runtime.trusted ? loadGatedServers(runtime.workspaceCwd) : {};
      return {
        v: 1,
        effective: readEffectiveValue(settings, 'mcpServers'),
        user: redactMcpServers(user.originalSettings.mcpServers),
        workspace: redactMcpServers(workspace.originalSettings.mcpServers),
        // A client sends the hash back, and approves what it has shown.
        hashes: mapServers(gated, hashMcpServerConfig),
        programs: mapServers(gated, describeWholeProgram),
      };
    });
    onWorkspace(routes, 'put', '/config/mcp/servers/:name', { forms, isStrict }, call =>
      change(call, readWritableScope(call.runtime, usualScope), true),
    );
    onWorkspace(routes, 'delete', '/config/mcp/servers/:name', { forms, isStrict }, call =>
      change(call, readWritableScope(call.runtime, usualScope), false),
    );
    for (const action of ['enable', 'disable'] as const) {
      // The parameter has to be called `server` here, because switchServer reads it by that name,
      // while the routes above use `name`.
      const path = `/config/mcp/:server/${action}`;
      onWorkspace(routes, 'post', path, { forms, isStrict }, call => {
        const scope = readWritableScope(call.runtime, usualScope);
        return switchServer(daemon, call, scope, action === 'enable');
      });
    }
  }
}

function mapServers(
  servers: Readonly<Record<string, MCPServerConfig>>,
  describe: (server: MCPServerConfig) => string,
): Record<string, string> {
  // Keeps the names and puts a text in place of each config, so the hashes and the programs can be
  // matched by name.
  return Object.fromEntries(
    Object.entries(servers).map(([name, server]) => [name, describe(server)]),
  );
}

/** Switched on, it leaves the lists of all scopes that the workspace may write. */
export async function switchServer(
  daemon: ServeDaemon,
  { runtime, params, clientId, assertOpen }: WorkspaceCall,
  scope: WireScope,
  enabled: boolean,
): Promise<object> {
  const name = assertServerName(params['server']);
  const path = ['mcp', 'excluded'];
  // Switching off writes the name into the one scope asked for. Switching on in a trusted
  // workspace goes through both lists whatever the scope, since a name left in the other could
  // still exclude the server; without trust only the scope asked for is touched.
  const scopes =
    enabled && runtime.trusted ? [SettingScope.User, SettingScope.Workspace] : [WIRE_SCOPES[scope]];
  for (const each of scopes) {
    const change = enabled ? includeServer(name) : excludeServer(name);
    // The scopes are written one after the other. If the call ends after the first, the second is
    // left as it was and nobody is told of a change.
    await persistEntry(runtime, { scope: each, path, change }, assertOpen);
    assertOpen();
  }
  // Opened again so that the list announced is the one after the writes. A scope without a list is
  // announced as an empty one.
  const { originalSettings } = openWorkspaceSettings(runtime).forScope(WIRE_SCOPES[scope]);
  const value = originalSettings.mcp?.excluded ?? [];
  const change = { scope, key: 'mcp.excluded', value, originatorClientId: clientId };
  await followSettingsChange(daemon, runtime, change);
  return { name, enabled };
}
