import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { WORKSPACE_EVENTS } from '@tarn-code/acp-bridge/events/eventTypes';
import { STATUS_SCHEMA_VERSION } from '@tarn-code/acp-bridge/protocol/protocolVersions';
import type { SubagentFields } from '@tarn-code/core/agents/definitions/definitionFile';
import type {
  SubagentConfig,
  SubagentLevel,
  WritableLevel,
} from '@tarn-code/core/agents/definitions/subagentConfig';
import {
  SubagentError,
  type SubagentErrorCode,
} from '@tarn-code/core/agents/definitions/subagentError';
import { SubagentManager } from '@tarn-code/core/agents/definitions/subagentManager';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { Response } from 'express';
import {
  redactMcpServers,
  restoreRedactedMcpServersSetting,
} from '../../../config/mcpServers/redactedServers.ts';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { RequestError } from '../../http/requestParsing.ts';
import {
  parseAgentFields,
  parseAgentScope,
  parseAgentType,
  parseQualifiedAgentScope,
} from '../../services/settings/agentDefinitionParsing.ts';
import { openWorkspaceSettings } from '../../services/settings/persistSettings.ts';
import { restoreHidden } from '../../services/settings/settingsWrites.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import { onWorkspace, type WorkspaceCall } from '../onWorkspace.ts';

/** The agents that the model of a workspace can start. */
export function registerWorkspaceAgentRoutes(routes: ServeRoutes): void {
  const options = { needsTrust: true };
  const strict = { needsTrust: true, isStrict: true };
  onWorkspace(routes, 'post', '/agents/generate', { ...strict, forms: 'primary' }, generateAgent);

  for (const forms of ['primary', 'qualified'] as const) {
    const readLevel = ({ request }: WorkspaceCall) => {
      const { scope } = request.query;
      return forms === 'primary' ? parseAgentScope(scope) : parseQualifiedAgentScope(scope);
    };
    onWorkspace(routes, 'get', '/agents', { ...options, forms }, async call => {
      const level = forms === 'primary' ? undefined : readLevel(call);
      const manager = createDaemonSubagentManager(call.runtime);
      const agents = level ? await manager.listAllSubagents() : await manager.listSubagents();
      call.assertOpen();
      return {
        v: STATUS_SCHEMA_VERSION,
        workspaceCwd: call.runtime.workspaceCwd,
        agents: agents.filter(each => !level || each.level === level).map(summarizeAgent),
      };
    });
    onWorkspace(routes, 'get', '/agents/:agentType', { ...options, forms }, async call => {
      const agent = await findAgent(call, readLevel(call));
      call.assertOpen();
      return describeAgent(agent);
    });
    onWorkspace(routes, 'post', '/agents', { ...strict, forms }, async call => {
      const { body, response, runtime } = call;
      const level =
        forms === 'qualified' ? 'project' : readNewLevel(body['level'] ?? body['scope']);
      const fields = restoreServers(runtime, level, parseAgentFields(body, true));
      parseAgentType(fields.name);
      const manager = createDaemonSubagentManager(runtime);
      const agent = await answerFailures('create', () => manager.createSubagent(fields, level));
      tellChange(call, agent, 'created');
      response.status(201);
      return describeAgent(agent);
    });
    onWorkspace(routes, 'post', '/agents/:agentType', { ...strict, forms }, async call => {
      const agent = await findMutableAgent(call, readLevel(call));
      const given = parseAgentFields(call.body, false);
      const { name: _name, ...change } = restoreServers(call.runtime, agent.level, given, agent);
      const manager = createDaemonSubagentManager(call.runtime);
      call.assertOpen();
      await answerFailures('update', () => manager.updateSubagent(agent, change));
      tellChange(call, agent, 'updated');
      return describeAgent(await findAgent(call, readLevel(call)));
    });
    onWorkspace(routes, 'delete', '/agents/:agentType', { ...strict, forms }, async call => {
      const agent = await findMutableAgent(call, readLevel(call));
      call.assertOpen();
      const manager = createDaemonSubagentManager(call.runtime);
      await answerFailures('update', () => manager.deleteSubagent(agent));
      tellChange(call, agent, 'deleted');
      call.response.status(204).end();
    });
  }
}

/** Reads the files for each request: terminals and editors write them, too. */
export function createDaemonSubagentManager(runtime: WorkspaceRuntime): SubagentManager {
  const { merged } = openWorkspaceSettings(runtime);
  return new SubagentManager({
    warnings: [],
    getAgentsSettings: () => merged.agents ?? {},
    getProjectRoot: () => runtime.workspaceCwd,
    // No model reads what is shown here.
    getPermissionManager: () => undefined,
    getTargetDir: () => runtime.workspaceCwd,
    isSafeMode: () => false,
    isTrustedFolder: () => runtime.trusted,
    getActiveExtensions: () => [],
    getToolRegistry: () => undefined,
  });
}

async function findAgent(
  { runtime, params }: WorkspaceCall,
  level: WritableLevel | undefined,
): Promise<SubagentConfig> {
  const name = parseAgentType(params['agentType']);
  const agents = await createDaemonSubagentManager(runtime).listAllSubagents();
  const found = agents.find(each => each.name === name && (!level || each.level === level));
  if (found) return found;
  throw new AgentDefinitionError(`Subagent "${name}" not found`, 404, 'agent_not_found', { name });
}

async function findMutableAgent(
  call: WorkspaceCall,
  level: WritableLevel | undefined,
): Promise<SubagentConfig> {
  const agent = await findAgent(call, level);
  const { name, level: found } = agent;
  if (found === 'project' || found === 'user') return agent;
  const message = `Cannot modify ${found}-level subagent "${name}"`;
  throw new AgentDefinitionError(message, 403, 'agent_readonly', { name, level: found });
}

/**
 * Clients see the secrets of tool servers hidden. They come back from the definition itself or from the settings
 * of its level: a key of the user must not get into a file of the project.
 */
function restoreServers<Fields extends Partial<SubagentFields>>(
  runtime: WorkspaceRuntime,
  level: SubagentLevel,
  fields: Fields,
  { mcpServers: own }: Pick<SubagentConfig, 'mcpServers'> = {},
): Fields {
  const { mcpServers } = fields;
  if (!mcpServers) return fields;
  const scope = level === 'user' ? 'user' : 'workspace';
  const { originalSettings } = openWorkspaceSettings(runtime)[scope];
  const known = { ...originalSettings.mcpServers, ...own };
  return {
    ...fields,
    mcpServers: restoreHidden(() => restoreRedactedMcpServersSetting(mcpServers, known)),
  };
}

function readNewLevel(given: unknown): WritableLevel {
  if (given === undefined || given === 'project' || given === 'workspace') return 'project';
  if (given === 'user' || given === 'global') return 'user';
  throw new RequestError('`level` must be "project" or "user"', 'invalid_scope');
}

/** May take minutes. A client that follows a stream hears meanwhile that it goes on. */
async function generateAgent({
  runtime,
  body,
  request,
  response,
}: WorkspaceCall): Promise<unknown> {
  const { description } = body;
  if (typeof description !== 'string' || !description.trim()) {
    throw new RequestError('`description` is required');
  }
  const generate = async () => {
    await runtime.bridge.preheat();
    return runtime.bridge.generateWorkspaceAgent(description);
  };
  if (!request.get('accept')?.includes('text/event-stream')) return generate();
  response.set({ 'Content-Type': 'text/event-stream', 'Cache-Control': 'no-cache, no-transform' });
  response.flushHeaders();
  const heartbeat = setInterval(() => response.write(': working\n\n'), HEARTBEAT_MS);
  try {
    writeGenerationSseChunk(response, { type: 'done', agent: await generate() });
  } catch (error) {
    writeGenerationSseChunk(response, { type: 'error', error: getErrorMessage(error) });
  } finally {
    clearInterval(heartbeat);
    response.end();
  }
  return undefined;
}

function writeGenerationSseChunk(response: Response, chunk: object): void {
  response.write(`data: ${JSON.stringify(chunk)}\n\n`);
}

function summarizeAgent({ name, description, level, color, model, isBuiltin }: SubagentConfig) {
  return {
    name,
    description,
    level,
    ...(color && { color }),
    ...(model && { model }),
    isBuiltin: isBuiltin === true,
  };
}

function describeAgent(agent: SubagentConfig): object {
  const { mcpServers, filePath, ...shown } = agent;
  return {
    ...shown,
    ...(!filePath.startsWith('<') && { filePath }),
    ...(mcpServers && { mcpServers: redactMcpServers(mcpServers) }),
  };
}

function tellChange(
  { runtime, clientId }: WorkspaceCall,
  { name, level }: SubagentConfig,
  change: 'created' | 'updated' | 'deleted',
): void {
  runtime.bridge.publishWorkspaceEvent({
    type: WORKSPACE_EVENTS.agentChanged,
    data: { name, level, change },
    originatorClientId: clientId,
  });
}

async function answerFailures<Result>(
  action: 'create' | 'update',
  run: () => Promise<Result>,
): Promise<Result> {
  try {
    return await run();
  } catch (error) {
    if (!(error instanceof SubagentError)) throw error;
    const isReadOnly = action === 'update' && error.code === 'INVALID_CONFIG';
    const [status, code] = isReadOnly ? ([403, 'agent_readonly'] as const) : ANSWERS[error.code];
    const message = code === 'file_error' ? 'Failed to write workspace agent file' : error.message;
    throw new AgentDefinitionError(message, status, code, { name: error.subagentName });
  }
}

const ANSWERS: Readonly<Record<SubagentErrorCode, readonly [status: number, code: string]>> = {
  ALREADY_EXISTS: [409, 'agent_already_exists'],
  NOT_FOUND: [404, 'agent_not_found'],
  VALIDATION_ERROR: [422, 'invalid_config'],
  INVALID_CONFIG: [422, 'invalid_config'],
  INVALID_NAME: [422, 'invalid_config'],
  TOOL_NOT_FOUND: [422, 'invalid_config'],
  FILE_ERROR: [500, 'file_error'],
};

class AgentDefinitionError extends ServeError {
  override readonly name = 'AgentDefinitionError';

  constructor(message: string, status: number, code: string, fields: Record<string, unknown>) {
    super(message, { status, code, fields });
  }
}

const HEARTBEAT_MS = 15_000;
