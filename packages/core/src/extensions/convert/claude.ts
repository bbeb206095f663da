/** Turns what is written for Claude Code into the form of this system. */
import { createDebugLogger } from '../../log/debugLogger.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { quoteForShell } from '../../utils/process/processRunner.ts';
import { CLAUDE_TOOL_NAMES } from './claudeToolNames.ts';

type Members = Record<string, unknown>;

/** Takes anything, and never fails: whoever uses the result checks it. */
export function normalizeClaudeMcpServer(entry: Record<string, unknown>): Record<string, unknown> {
  const { type, url, ...rest } = entry;
  const keptType = type === 'sdk' ? { type } : {};
  if (entry['command'] || entry['httpUrl'] || entry['tcp']) {
    return { ...rest, ...(url === undefined ? {} : { url }), ...keptType };
  }
  if (typeof url !== 'string') return entry;
  return { ...rest, ...keptType, ...(type === 'http' ? { httpUrl: url } : { url }) };
}

/** Servers in files of their own are read by the caller, who knows the folder. */
export function convertClaudeToTarnConfig(manifest: Members): Members {
  const { name, version, description, mcpServers, lspServers, hooks } = manifest;
  if (!name) throw new Error('Claude plugin config must have name field');
  if (manifest['outputStyles'] !== undefined) {
    log.warn(`[Claude Converter] Output styles are not yet supported in ${name}`);
  }
  const servers =
    isRecord(mcpServers) &&
    Object.entries(mcpServers).map(([server, entry]) => [
      server,
      isRecord(entry) ? normalizeClaudeMcpServer(entry) : entry,
    ]);
  return onlyGiven({
    name,
    version,
    description,
    lspServers,
    hooks: convertClaudeHooks(hooks),
    mcpServers: servers ? Object.fromEntries(servers) : undefined,
  });
}

/** The header of an agent's file. The tools that are taken from it are translated when it runs. */
export function convertClaudeAgentConfig(agent: Members): Members {
  const { name, description, color, model, hooks, mcpServers, permissionMode } = agent;
  const tools = readNames(agent['tools'])?.map(toToolName);
  return onlyGiven({
    name,
    description,
    color,
    hooks: convertClaudeHooks(hooks),
    mcpServers,
    tools,
    // Names of models that only one provider has. The session's own does the work instead.
    model: ['sonnet', 'opus', 'haiku'].includes(String(model)) ? undefined : model,
    approvalMode: APPROVAL_MODES.get(permissionMode) ?? permissionMode,
    skills: readNames(agent['skills']),
    disallowedTools: readNames(agent['disallowedTools']),
  });
}

const APPROVAL_MODES: ReadonlyMap<unknown, string> = new Map([
  ['acceptEdits', 'auto-edit'],
  ['dontAsk', 'default'],
  ['bypassPermissions', 'yolo'],
  ['auto', 'auto-edit'],
]);

function toToolName(name: string): string {
  return Object.hasOwn(CLAUDE_TOOL_NAMES, name) ? (CLAUDE_TOOL_NAMES[name] ?? name) : name;
}

/** Nothing for an empty list. */
function readNames(value: unknown): string[] | undefined {
  const names = typeof value === 'string' ? value.split(',') : value;
  if (!Array.isArray(names)) return undefined;
  const texts = names.map(name => String(name).trim()).filter(Boolean);
  return texts.length > 0 ? texts : undefined;
}

function onlyGiven(members: Members): Members {
  return Object.fromEntries(Object.entries(members).filter(([, value]) => value !== undefined));
}

/** Their limits are in seconds, and they know the tools by the names that `CLAUDE_TOOL_NAMES` lists. */
function convertClaudeHooks(hooks: unknown): unknown {
  if (!isRecord(hooks)) return hooks;
  const copy = structuredClone(hooks);
  for (const hook of listHooks(copy)) {
    if (typeof hook['timeout'] === 'number') hook['timeout'] *= 1_000;
    hook['toolNames'] = 'claude';
  }
  return copy;
}

function listHooks(hooks: Members): Members[] {
  return Object.values(hooks)
    .flat()
    .flatMap(definition => (isRecord(definition) ? definition['hooks'] : []))
    .filter(isRecord);
}

/** Fills in the plug-in's folder in the commands of its hooks. */
export function substituteHookVariables(
  hooks: Members | undefined,
  pluginFolder: string,
): Members | undefined {
  if (!hooks) return undefined;
  const copy = structuredClone(hooks);
  for (const hook of listHooks(copy)) {
    const { type, command } = hook;
    if (type !== 'command' || typeof command !== 'string') continue;
    hook['command'] = insertFolder(command, pluginFolder);
  }
  return copy;
}

/** A folder with a blank in its name must stay one word. */
function insertFolder(command: string, folder: string): string {
  let quote = '';
  let result = '';
  for (let index = 0; index < command.length; index++) {
    const character = command.charAt(index);
    const variable = ROOT_VARIABLES.find(name => command.startsWith(name, index));
    if (variable) {
      result += quote || !/[^\w/.:@+-]/.test(folder) ? folder : quoteFolder(folder);
      index += variable.length - 1;
      continue;
    }
    if (character === '\\' && quote !== "'") {
      result += character + command.charAt(++index);
      continue;
    }
    if (character === quote) quote = '';
    else if (!quote && (character === '"' || character === "'")) quote = character;
    result += character;
  }
  return result;
}

export const ROOT_VARIABLES = ['${CLAUDE_PLUGIN_ROOT}', '${extensionPath}'];

function quoteFolder(folder: string): string {
  return process.platform === 'win32' ? `"${folder}"` : quoteForShell(folder);
}

const log = createDebugLogger('EXTENSIONS');
