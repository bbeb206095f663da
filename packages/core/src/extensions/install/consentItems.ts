/** What an extension would do on this machine, so that the user can decide. */
import { join } from 'node:path';
import type { SubagentConfig } from '../../agents/definitions/subagentConfig.ts';
import { readApprovalMode } from '../../config/approvalMode.ts';
import { LspConfigLoader } from '../../lsp/lspConfigLoader.ts';
import type { LspServerConfig } from '../../lsp/lspTypes.ts';
import type { MCPServerConfig } from '../../mcp/mcpServerConfig.ts';
import { readSkillsFolder } from '../../skills/skillFolders.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import type { ExtensionRecord } from '../extensionRecord.ts';

export interface ConsentItem {
  kind: 'server' | 'hook' | 'agent' | 'skill' | 'language-server' | 'setting';
  /** As the author wrote it: whoever shows it takes care of that. */
  text: string;
}

export interface ConsentRequest {
  name: string;
  version: string | undefined;
  source: string;
  /** Where the old version came from, when it was somewhere else. */
  formerSource?: string;
  isUpdate: boolean;
  /** For an update from the same place only what is new. */
  items: readonly ConsentItem[];
}

/** The same for two versions that do the same, wherever they lie. */
export async function collectConsentItems(record: ExtensionRecord): Promise<ConsentItem[]> {
  const { config, hooks = {}, agents = [], path } = record;
  const { skills } = await readSkillsFolder(join(path, 'skills'), 'extension');
  const items: ConsentItem[] = [
    ...Object.entries(config.mcpServers ?? {}).map(([name, server]) => ({
      ...({ kind: 'server', text: `${name}: ${describeServer(server)}` } as const),
    })),
    ...describeHooks(hooks).map(text => ({ kind: 'hook', text }) as const),
    ...agents.flatMap(agent =>
      describeAgent(agent).map(
        text => ({ kind: 'agent', text: `${agent.name}: ${text}` }) as const,
      ),
    ),
    ...skills.flatMap(({ name, allowedTools = [], hooks: own = {} }) =>
      [...allowedTools, ...describeHooks(own)].map(
        text => ({ kind: 'skill', text: `${name}: ${text}` }) as const,
      ),
    ),
    ...new LspConfigLoader(path)
      .loadExtensionConfigs([record])
      .map(server => ({ kind: 'language-server', text: describeLanguageServer(server) }) as const),
    ...(config.settings ?? []).map(
      ({ name, description }) =>
        ({ kind: 'setting', text: description ? `${name}: ${description}` : name }) as const,
    ),
  ];
  return items.map(({ kind, text }) => ({ kind, text: text.replaceAll(path, '${extensionPath}') }));
}

export function findNewItems(
  items: readonly ConsentItem[],
  known: readonly ConsentItem[],
): ConsentItem[] {
  return items.filter(({ kind, text }) => !known.some(it => it.kind === kind && it.text === text));
}

/** What it may do unasked, and what it starts when it works. */
function describeAgent({ approvalMode, mcpServers = {}, hooks = {} }: SubagentConfig): string[] {
  const mode = readApprovalMode(approvalMode);
  const isFree = mode !== undefined && mode !== 'plan' && mode !== 'default';
  return [
    ...(isFree ? [mode] : []),
    ...Object.entries(mcpServers).map(([name, server]) => `${name}: ${describeServer(server)}`),
    ...describeHooks(hooks),
  ];
}

function describeServer(server: MCPServerConfig): string {
  const { httpUrl, url, tcp, command = '', args = [], env, cwd, authProviderType } = server;
  const program = describeProgram(command, args, env);
  const address = httpUrl ?? url ?? tcp;
  // Such a server gets a token of the user's own account.
  if (address) return authProviderType ? `${address} (${authProviderType})` : address;
  return cwd ? `${program} (${cwd})` : program;
}

function describeLanguageServer(server: LspServerConfig): string {
  const { name, command = name, args, env, transport, socket = {} } = server;
  const program = describeProgram(command, args, env);
  const { path, host = 'localhost', port } = socket;
  return transport === 'stdio' ? program : `${program} (${path ?? `${host}:${port}`})`;
}

/** With its variables: one such as `NODE_OPTIONS` makes another program of it. */
function describeProgram(
  command: string,
  args: readonly string[] = [],
  env: Readonly<Record<string, string>> = {},
): string {
  const variables = Object.entries(env).map(([name, value]) => `${name}=${value}`);
  return [...variables, command, ...args].join(' ');
}

function describeHooks(hooks: object): string[] {
  return Object.entries(hooks).flatMap(([event, definitions]) =>
    [definitions].flat().flatMap(definition => {
      const { hooks: list, matcher } = isRecord(definition) ? definition : {};
      const place = matcher ? `${event} (${matcher})` : event;
      return (Array.isArray(list) ? list : [])
        .filter(isRecord)
        .map(hook => `${place}: ${describeHook(hook)}`);
    }),
  );
}

/** Only what a hook of this type uses: the author could write anything beside it. */
function describeHook({
  type,
  command,
  url,
  prompt,
  env,
  ...more
}: Record<string, unknown>): string {
  if (type === 'prompt') return String(prompt);
  if (type !== 'http') return `${isRecord(env) ? `${JSON.stringify(env)} ` : ''}${command}`;
  const { headers, allowedEnvVars: names } = more;
  // The values of these variables leave the machine.
  const sent = Array.isArray(names) && names.length > 0 ? ` (${names.join(', ')})` : '';
  return `${url}${isRecord(headers) ? ` ${JSON.stringify(headers)}` : ''}${sent}`;
}
