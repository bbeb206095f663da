import { WORKSPACE_EVENTS } from '@tarn-code/acp-bridge/events/eventTypes';
import { hasWorkspaceSettings } from '../../../config/settings/settingsPaths.ts';
import { getSettingDefinition } from '../../../config/settingsSchema/settingsSchema.ts';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { RequestError } from '../../http/requestParsing.ts';
import { persistEntry, persistSettings } from '../../services/settings/persistSettings.ts';
import {
  followSettingsChange,
  reconcileMcpServers,
  reloadProviders,
} from '../../services/settings/settingsChanges.ts';
import { readSettingsView } from '../../services/settings/settingsView.ts';
import {
  assertWritable,
  parseMcpServerMutation,
  parseWireScope,
  prepareServersWrite,
  readPublicValue,
  WIRE_SCOPES,
  type WireScope,
} from '../../services/settings/settingsWrites.ts';
import { UntrustedWorkspaceError } from '../../workspaces/untrustedWorkspace.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import {
  initializeWorkspace,
  type RuleType,
  readPermissionRules,
  setWorkspacePermissionRules,
  setWorkspaceToolEnabled,
} from '../../workspaces/workspaceService.ts';
import { onWorkspace } from '../onWorkspace.ts';

/** The settings of a project and of its user, from any client. */
export function registerWorkspaceSettingsRoutes(routes: ServeRoutes): void {
  const { daemon } = routes;
  const isStrict = true;

  onWorkspace(routes, 'get', '/settings', { forms: 'primary' }, ({ runtime }) =>
    readSettingsView(runtime),
  );
  onWorkspace(routes, 'get', '/settings', { forms: 'qualified', needsTrust: true }, ({ runtime }) =>
    readSettingsView(runtime),
  );
  onWorkspace(
    routes,
    'post',
    '/settings',
    { isStrict },
    async ({ runtime, body, clientId, assertOpen }) => {
      const scope = readWritableScope(runtime, body['scope']);
      const { value, mcpServerMutation } = body;
      const mutation = parseMcpServerMutation(String(body['key']), mcpServerMutation);
      const key = assertWritable(scope, body['key'], mutation ? {} : value);
      const fileScope = WIRE_SCOPES[scope];
      const settings =
        key === 'mcpServers'
          ? await persistEntry(runtime, prepareServersWrite(fileScope, value, mutation), assertOpen)
          : await persistSettings(
              runtime,
              [{ scope: fileScope, key, value: value ?? undefined }],
              assertOpen,
            );
      assertOpen();
      const publicValue = readPublicValue(settings, fileScope, key);
      const change = { scope, key, value: publicValue, originatorClientId: clientId };
      await followSettingsChange(daemon, runtime, change);
      const requiresRestart = getSettingDefinition(key)?.requiresRestart === true;
      return { key, scope, value: publicValue ?? null, requiresRestart };
    },
  );

  onWorkspace(routes, 'get', '/permissions', {}, ({ runtime }) => readPermissionRules(runtime));
  onWorkspace(routes, 'post', '/permissions', { isStrict }, call => {
    const scope = readWritableScope(call.runtime, call.body['scope']);
    const { ruleType, rules, known } = call.body;
    if (!isRuleType(ruleType)) {
      throw new RequestError('`ruleType` must be "allow", "ask" or "deny"', 'invalid_rule_type');
    }
    if (!isTextList(rules)) {
      throw new RequestError('`rules` must be an array of rules', 'invalid_rules');
    }
    if (known !== undefined && !isTextList(known)) {
      throw new RequestError('`known` must be an array of rules', 'invalid_rules');
    }
    return setWorkspacePermissionRules(call, { scope, ruleType, rules, known });
  });

  onWorkspace(
    routes,
    'post',
    '/tools/:name/enable',
    { isStrict, needsTrust: true },
    ({ params, body, ...call }) => {
      const { enabled } = body;
      if (typeof enabled !== 'boolean') throw new RequestError('`enabled` must be a boolean');
      return setWorkspaceToolEnabled(call, params['name'] ?? '', enabled);
    },
  );
  onWorkspace(routes, 'post', '/init', { isStrict, needsTrust: true }, ({ body, ...call }) =>
    initializeWorkspace(call, { force: body['force'] === true }),
  );

  /** For files that were changed by hand. Tells what became of each part. */
  onWorkspace(routes, 'post', '/reload', { isStrict }, async ({ runtime, clientId }) => {
    const result = {
      mcp: reconcileMcpServers(daemon, runtime, 'user'),
      modelProviders: await reloadProviders(daemon, runtime, 'user'),
    };
    runtime.bridge.publishWorkspaceEvent({
      type: WORKSPACE_EVENTS.settingsReloaded,
      data: result,
      originatorClientId: clientId,
    });
    return result;
  });
}

/** The user's own settings need no trust in a project: it is the first thing that a new user writes. */
export function readWritableScope(runtime: WorkspaceRuntime, given: unknown): WireScope {
  const scope = parseWireScope(given);
  if (scope === 'user') return scope;
  if (!runtime.trusted) throw new UntrustedWorkspaceError(runtime.workspaceCwd);
  if (hasWorkspaceSettings(runtime.workspaceCwd)) return scope;
  throw new RequestError(
    'In the home folder, the settings of the project are those of the user',
    'no_workspace_settings',
  );
}

function isRuleType(value: unknown): value is RuleType {
  return value === 'allow' || value === 'ask' || value === 'deny';
}

function isTextList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every(each => typeof each === 'string' && each.trim());
}
