/** The Markdown file of an agent: what it is stands in the header, what it is told in the text. */
import { parseDocument } from 'yaml';
import { ApprovalMode, readApprovalMode } from '../../config/approvalMode.ts';
import type { MCPServerConfig } from '../../mcp/mcpServerConfig.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { parseFrontMatter, splitFrontMatter } from '../../utils/text/frontMatter.ts';
import { isTooDeepYaml } from '../../utils/text/yamlDepth.ts';
import type { SubagentConfig, SubagentLevel } from './subagentConfig.ts';
import { validateOrThrow } from './subagentValidator.ts';

/** Fails with what is wrong with it. */
export function parseSubagent(
  text: string,
  filePath: string,
  level: SubagentLevel,
): SubagentConfig {
  const { frontMatter, body } = splitFrontMatter(normalize(text));
  return readSubagent(parseFrontMatter(frontMatter ?? ''), body, filePath, level);
}

/** The same for a definition that has no file: a program has sent the header. */
export function readSubagent(
  header: Readonly<Record<string, unknown>>,
  systemPrompt: string,
  filePath: string,
  level: SubagentLevel,
): SubagentConfig {
  const name = readHeaderText(header['name']) ?? '';
  const description = readHeaderText(header['description']) ?? '';
  const tools = readNames(header['tools'], 'tools');
  const disallowedTools = readNames(header['disallowedTools'], 'disallowedTools');
  const skills = readNames(header['skills'], 'skills');
  const run = isRecord(header['runConfig']) ? header['runConfig'] : {};
  const maxTurns = readTurnLimit(run['max_turns']);
  const minutes = run['max_time_minutes'];
  const model = readHeaderText(header['model']);
  const color = readHeaderText(header['color']);
  const approvalMode = readMode(header['approvalMode'], level);
  const mcpServers = readServers(header['mcpServers']);
  const hooks = readHooks(header['hooks']);
  const config: SubagentConfig = {
    name,
    description,
    systemPrompt: systemPrompt.trim(),
    level,
    filePath,
    ...(tools && tools.length > 0 && { tools }),
    ...(disallowedTools && { disallowedTools }),
    ...(skills && { skills }),
    ...(model && model !== 'inherit' && { model }),
    ...(color && { color }),
    ...(approvalMode && { approvalMode }),
    ...(mcpServers && { mcpServers }),
    ...(hooks && { hooks }),
    runConfig: {
      ...(maxTurns !== undefined && { max_turns: maxTurns }),
      ...(typeof minutes === 'number' && minutes > 0 && { max_time_minutes: minutes }),
    },
  };
  validateOrThrow(config);
  return config;
}

export type SubagentFields = Pick<SubagentConfig, 'name' | 'description' | 'systemPrompt'> &
  Partial<
    Omit<
      SubagentConfig,
      'name' | 'description' | 'systemPrompt' | 'level' | 'filePath' | 'isBuiltin'
    >
  >;

/** The text of a file, or the given one with changed fields: what else its user wrote stays. */
export function formatSubagent(
  { systemPrompt, ...fields }: Partial<SubagentFields>,
  earlier = '',
): string {
  const { frontMatter = '', body } = splitFrontMatter(normalize(earlier));
  if (isTooDeepYaml(frontMatter)) throw new Error('The header of the agent is nested too deeply.');
  const header = parseDocument(frontMatter);
  for (const [key, value] of Object.entries(fields)) {
    if (value === undefined || (Array.isArray(value) && value.length === 0)) header.delete(key);
    else header.set(key, value);
  }
  return `---\n${header.toString({ lineWidth: 0 })}---\n\n${(systemPrompt ?? body).trim()}\n`;
}

function normalize(text: string): string {
  return text.replace(/^\uFEFF/, '').replace(/\r\n?/g, '\n');
}

/** A positive whole number, also as text; anything else is no limit. */
function readTurnLimit(value: unknown): number | undefined {
  const isGiven = typeof value === 'number' || (typeof value === 'string' && value.trim() !== '');
  const limit = isGiven ? Number(value) : Number.NaN;
  return Number.isInteger(limit) && limit > 0 ? limit : undefined;
}

/** As in its settings, a project can't say that nothing needs to be asked. */
function readMode(value: unknown, level: SubagentLevel): string | undefined {
  const mode = readHeaderText(value);
  return level === 'project' && readApprovalMode(mode) === ApprovalMode.YOLO ? undefined : mode;
}

function readHeaderText(value: unknown): string | undefined {
  return typeof value === 'string' && value.trim() ? value.trim() : undefined;
}

/** A list, or names with commas. What can't be read must not open every tool. */
function readNames(value: unknown, key: string): string[] | undefined {
  if (value === undefined) return undefined;
  const names = typeof value === 'string' ? value.split(',') : value;
  if (!Array.isArray(names) || !names.every(name => typeof name === 'string')) {
    throw new Error(`its "${key}" must be a list of names`);
  }
  return names.map(name => name.trim()).filter(Boolean);
}

/** What they hold is checked when they are started. */
function readServers(value: unknown): Record<string, MCPServerConfig> | undefined {
  return pickMembers<MCPServerConfig>(value, isRecord);
}

function readHooks(value: unknown): Record<string, unknown[]> | undefined {
  return pickMembers<unknown[]>(value, Array.isArray);
}

/** Without inherited keys: a name such as `constructor` is a name like any other. */
function pickMembers<Member>(
  value: unknown,
  isMeant: (member: unknown) => boolean,
): Record<string, Member> | undefined {
  if (!isRecord(value)) return undefined;
  const members: Record<string, Member> = Object.create(null);
  for (const [name, member] of Object.entries(value)) {
    if (isMeant(member)) members[name] = member as Member;
  }
  return Object.keys(members).length > 0 ? members : undefined;
}
