import { SERVE_STATUS_EXT_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { RequestError } from '../../http/requestParsing.ts';
import {
  deleteSkill,
  installSkill,
  reconcileSkills,
  type SkillScope,
  setSkillsEnabled,
} from '../../services/skills/skillOperations.ts';
import {
  readEnabled,
  readInstallRequest,
  readSkillScope,
  readToggledSkill,
  readToggledSkills,
  validateWorkspaceSkillName,
} from '../../services/skills/skillRequests.ts';
import { localSkillsStatus } from '../../services/skills/workspaceSkillsStatus.ts';
import { runtimeCoordinator } from '../../workspaces/runtimeCoordinator.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import { onWorkspace, type WorkspaceCall } from '../onWorkspace.ts';

const CHANGES = { isStrict: true, needsTrust: true };

/** What a workspace has of skills, and what clients change of it. */
export function registerWorkspaceSkills(routes: ServeRoutes): void {
  const { registry } = routes.daemon;
  /** Skills of the user are there in all workspaces. */
  const listConcerned = (scope: SkillScope, runtime: WorkspaceRuntime) =>
    scope === 'global' ? registry.listManaged() : [runtime];

  onWorkspace(routes, 'get', '/config/skills', {}, ({ runtime }) =>
    localSkillsStatus(runtime)(runtime.workspaceCwd),
  );
  onWorkspace(routes, 'get', '/runtime/skills', { needsTrust: true }, readRuntimeSkills);
  onWorkspace(routes, 'get', '/skills', { needsTrust: true }, readRuntimeSkills);

  /** The agents look again also after a failure: part of the work may be done. */
  const change = async (
    { runtime }: WorkspaceCall,
    scope: SkillScope,
    work: () => Promise<object>,
  ) => {
    try {
      const result = await work();
      return { ...result, activation: reconcileSkills(listConcerned(scope, runtime)) };
    } catch (error) {
      reconcileSkills(listConcerned(scope, runtime));
      throw error;
    }
  };
  const install = (call: WorkspaceCall, only?: SkillScope) => {
    const { runtime, assertOpen, body } = call;
    const { name, scope, source } = readInstallRequest(body);
    assertScope(scope, only);
    return change(call, scope, () => installSkill({ runtime, name, scope, assertOpen }, source));
  };
  const remove = (call: WorkspaceCall, only?: SkillScope) => {
    const { runtime, assertOpen, request, body, params } = call;
    const scope = readSkillScope(request.query['scope'] ?? body['scope']);
    assertScope(scope, only);
    const name = validateWorkspaceSkillName(params['name']);
    return change(call, scope, () => deleteSkill({ runtime, name, scope, assertOpen }));
  };

  const bound = { ...CHANGES, forms: 'primary' as const };
  onWorkspace(routes, 'post', '/config/skills/install', bound, call => install(call, 'global'));
  onWorkspace(routes, 'delete', '/config/skills/:name', bound, call => remove(call, 'global'));
  const qualified = { ...CHANGES, forms: 'qualified' as const };
  onWorkspace(routes, 'post', '/config/skills/install', qualified, call =>
    runtimeCoordinator(call.runtime).runManagementOperation(() => install(call, 'workspace')),
  );
  onWorkspace(routes, 'post', '/config/skills/:name/enable', qualified, call => {
    const name = readToggledSkill(call.params['name']);
    const enabled = readEnabled(call.body);
    return runtimeCoordinator(call.runtime).runManagementOperation(() =>
      setSkillsEnabled(call.runtime, [name], enabled, call.assertOpen),
    );
  });

  onWorkspace(routes, 'post', '/skills/install', CHANGES, call => install(call));
  onWorkspace(routes, 'delete', '/skills/:name', CHANGES, call => remove(call));
  onWorkspace(routes, 'post', '/skills/enable', CHANGES, ({ runtime, body, assertOpen }) =>
    setSkillsEnabled(runtime, readToggledSkills(body), readEnabled(body), assertOpen),
  );
  onWorkspace(
    routes,
    'post',
    '/skills/:name/enable',
    CHANGES,
    ({ runtime, params, body, assertOpen }) =>
      setSkillsEnabled(runtime, [readToggledSkill(params['name'])], readEnabled(body), assertOpen),
  );
}

/** As the agent knows them, or as one would. */
async function readRuntimeSkills({ runtime }: WorkspaceCall) {
  const status = await runtime.bridge.requestWorkspaceStatus(
    SERVE_STATUS_EXT_METHODS.workspaceSkills,
    () => ({ hasAgent: false }),
  );
  return status['hasAgent'] === false
    ? await localSkillsStatus(runtime)(runtime.workspaceCwd)
    : status;
}

function assertScope(scope: SkillScope, only: SkillScope | undefined): void {
  if (only === undefined || scope === only) return;
  throw new RequestError(`Here, \`scope\` must be "${only}"`, 'invalid_skill_scope');
}
