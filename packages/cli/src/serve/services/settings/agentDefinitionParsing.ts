import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import type { SubagentFields } from '@tarn-code/core/agents/definitions/definitionFile';
import type { RunConfig, WritableLevel } from '@tarn-code/core/agents/definitions/subagentConfig';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { type ParsedBody, RequestError } from '../../http/requestParsing.ts';

export function parseAgentType(value: string | undefined): string {
  if (!value)
    throw new RequestError('`agentType` path parameter is required', 'invalid_agent_type');
  if (/^[\p{L}\p{N}_-]{1,64}$/u.test(value)) return value;
  throw new RequestError(
    '`agentType` must contain only letters, numbers, hyphens, or underscores (max 64 chars)',
    'invalid_agent_type',
    { agentType: value },
  );
}

/** Nothing means whichever definition counts. */
export function parseAgentScope(value: unknown): WritableLevel | undefined {
  if (value === undefined) return undefined;
  if (typeof value !== 'string') {
    throw invalidScope('`scope` query must be a single "workspace" or "global" value');
  }
  if (value === 'workspace') return 'project';
  if (value === 'global') return 'user';
  throw invalidScope('`scope` query must be "workspace" or "global"');
}

/** By the name of a workspace, only its own definitions are reached. */
export function parseQualifiedAgentScope(value: unknown): WritableLevel {
  if (value === undefined || value === 'workspace' || value === 'project') return 'project';
  if (typeof value !== 'string') {
    throw invalidScope('`scope` query must be a single workspace/project value');
  }
  if (value === 'global' || value === 'user') {
    throw new RequestError(
      'Workspace-qualified agents routes only support workspace/project scope',
      'global_scope_not_supported_for_workspace_route',
    );
  }
  throw invalidScope('`scope` must be "workspace" or "project"');
}

/** What a client says of a definition. With `isNew`, all that one needs must be there. */
export function parseAgentFields(body: ParsedBody, isNew: true): SubagentFields;
export function parseAgentFields(body: ParsedBody, isNew: false): Partial<SubagentFields>;
export function parseAgentFields(body: ParsedBody, isNew: boolean): Partial<SubagentFields> {
  const fields: Record<string, unknown> = {};
  for (const key of ['name', 'description', 'systemPrompt', 'model', 'color', 'approvalMode']) {
    const value = body[key];
    if (value === undefined || value === null) continue;
    if (typeof value !== 'string') throw new InvalidAgentError(`\`${key}\` must be a string`);
    fields[key] = value;
  }
  for (const key of isNew ? ['name', 'description', 'systemPrompt'] : []) {
    if (!String(fields[key] ?? '').trim()) throw new InvalidAgentError(`\`${key}\` is required`);
  }
  const parsed = {
    ...Object.fromEntries(LIST_FIELDS.map(key => [key, parseToolList(body, key)])),
    mcpServers: parseRecord(body, 'mcpServers', 'an object of tool servers', isRecord),
    hooks: parseRecord(body, 'hooks', 'an object of lists', Array.isArray),
    runConfig: parseRunConfig(body['runConfig']),
  };
  const given = Object.entries(parsed).filter(([, value]) => value !== undefined);
  return { ...fields, ...Object.fromEntries(given) };
}

const LIST_FIELDS = ['tools', 'disallowedTools', 'skills'];

function parseRecord(
  body: ParsedBody,
  field: string,
  expected: string,
  isMeant: (member: unknown) => boolean,
): Record<string, unknown> | undefined {
  const value = body[field];
  if (value === undefined) return undefined;
  const entries = isRecord(value) ? Object.entries(value) : undefined;
  const isGood = ([key, member]: [string, unknown]) =>
    key !== '' && key.length <= MAX_TOOL_NAME && !RESERVED_KEYS.has(key) && isMeant(member);
  if (!entries?.every(isGood)) throw new InvalidAgentError(`\`${field}\` must be ${expected}`);
  if (entries.length > MAX_RECORDS) {
    throw new InvalidAgentError(`\`${field}\` exceeds the ${MAX_RECORDS}-entry limit`);
  }
  return Object.fromEntries(entries);
}

function parseRunConfig(value: unknown): RunConfig | undefined {
  if (value === undefined) return undefined;
  if (!isRecord(value)) {
    throw new InvalidAgentError('`runConfig` must be an object when provided');
  }
  const { max_time_minutes: minutes, max_turns: turns } = value;
  if (minutes !== undefined && !(Number.isFinite(minutes) && Number(minutes) > 0)) {
    throw new InvalidAgentError(
      '`runConfig.max_time_minutes` must be a positive finite number when provided',
    );
  }
  if (turns !== undefined && !(Number.isInteger(turns) && Number(turns) > 0)) {
    throw new InvalidAgentError('`runConfig.max_turns` must be a positive integer when provided');
  }
  return {
    ...(minutes !== undefined && { max_time_minutes: Number(minutes) }),
    ...(turns !== undefined && { max_turns: Number(turns) }),
  };
}

function parseToolList(body: ParsedBody, field: string): string[] | undefined {
  const value = body[field];
  if (value === undefined) return undefined;
  if (!Array.isArray(value) || !value.every(each => typeof each === 'string')) {
    throw new InvalidAgentError(`\`${field}\` must be an array of strings when provided`);
  }
  if (value.length > MAX_TOOLS) {
    throw new InvalidAgentError(`\`${field}\` exceeds the ${MAX_TOOLS}-entry limit`);
  }
  if (value.some(each => each.length > MAX_TOOL_NAME)) {
    throw new InvalidAgentError(`\`${field}\` entries must be at most ${MAX_TOOL_NAME} characters`);
  }
  return value;
}

function invalidScope(message: string): RequestError {
  return new RequestError(message, 'invalid_scope');
}

class InvalidAgentError extends ServeError {
  override readonly name = 'InvalidAgentError';

  constructor(message: string) {
    super(message, { status: 422, code: 'invalid_config' });
  }
}

const MAX_TOOLS = 256;
const MAX_TOOL_NAME = 256;
const MAX_RECORDS = 64;
const RESERVED_KEYS: ReadonlySet<string> = new Set(['__proto__', 'constructor', 'prototype']);
