/** Estimates, for traces, how a request fills the model's context window. */

import type { SessionValues } from '../../config/values.ts';
import { getSkillText } from '../../skills/loadedSkills.ts';
import type { SkillManager } from '../../skills/skillManager.ts';
import {
  type ContextUsageSnapshot,
  isValidContextUsage,
} from '../../telemetry/tracing/modelCallSpan.ts';
import { isDiscoveredMcpTool } from '../../tools/base/discoveredTools.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import type { ToolRegistry } from '../../tools/base/toolRegistry.ts';
import { computeThresholds } from '../compression/thresholds.ts';
import type { Content, Part } from '../content/contentTypes.ts';
import { estimateContentTokens, estimateContextTextTokens } from '../content/tokenEstimates.ts';
import type {
  ContentsUnion,
  FunctionDeclaration,
  GenerateContentRequest,
  SystemInstruction,
} from '../contentGenerator/contentGenerator.ts';
import { toContent } from './loggedContents.ts';

export interface ContextUsageHost
  extends Pick<SessionValues, 'getUserMemory' | 'getAutoMemoryPrompt' | 'getAutoCompactThreshold'> {
  getToolRegistry(): ToolRegistry | undefined;
  getSkillManager(): Pick<SkillManager, 'getCachedSkills'> | undefined;
}

export function createContextUsageSnapshot(
  request: GenerateContentRequest,
  config: ContextUsageHost,
  windowSize: number,
): ContextUsageSnapshot | undefined {
  if (!Number.isSafeInteger(windowSize) || windowSize <= 0) return undefined;
  const tools = estimateToolCategories(request, config);
  if (!tools) return undefined;
  const instruction = readInstruction(request.config?.systemInstruction);
  const memory = extractMemoryTokens(instruction, config);
  const skills = attributeSkillBodies(toContents(request.contents), loadedSkillBodies(config));
  const { auto } = computeThresholds(windowSize, config.getAutoCompactThreshold());
  const snapshot = {
    version: 1,
    window_size_tokens: windowSize,
    breakdown: {
      system_prompt_tokens: estimateContextTextTokens(memory.text),
      builtin_tools_tokens: tools.builtinTools,
      mcp_tools_tokens: tools.mcpTools,
      memory_files_tokens: memory.tokens,
      skills_tokens: tools.skillTool + skills.tokens,
      messages_tokens: estimateContentTokens(skills.contents),
    },
    compaction_reserve_tokens: Math.round(windowSize - auto),
    estimated: true,
  };
  return isValidContextUsage(snapshot) ? snapshot : undefined;
}

export interface ToolCategoryTokens {
  builtinTools: number;
  mcpTools: number;
  skillTool: number;
}

export function estimateToolCategories(
  request: GenerateContentRequest,
  config: Pick<ContextUsageHost, 'getToolRegistry'>,
): ToolCategoryTokens | undefined {
  const declarations = requestFunctionDeclarations(request);
  if (!declarations) return undefined;
  const registry = config.getToolRegistry();
  const tokens: ToolCategoryTokens = { builtinTools: 0, mcpTools: 0, skillTool: 0 };
  for (const declaration of declarations) {
    const { name } = declaration;
    const tool = name ? registry?.getTool(name) : undefined;
    const category =
      name === ToolNames.SKILL
        ? 'skillTool'
        : tool && isDiscoveredMcpTool(tool)
          ? 'mcpTools'
          : 'builtinTools';
    tokens[category] += estimateContextTextTokens(JSON.stringify(declaration));
  }
  return tokens;
}

/** Nothing when a tool is of a kind that can't be measured. */
export function requestFunctionDeclarations(
  request: GenerateContentRequest,
): FunctionDeclaration[] | undefined {
  const tools = request.config?.tools ?? [];
  if (tools.some(tool => 'tool' in tool)) return undefined;
  return tools.flatMap(tool => tool.functionDeclarations ?? []);
}

/** Takes the texts of the memory out of the system instruction. */
export function extractMemoryTokens(
  instruction: string,
  config: Pick<ContextUsageHost, 'getUserMemory' | 'getAutoMemoryPrompt'>,
): { text: string; tokens: number } {
  let text = instruction;
  let tokens = 0;
  for (const memory of [config.getUserMemory(), config.getAutoMemoryPrompt()]) {
    const wanted = memory?.trim();
    const start = wanted ? text.indexOf(wanted) : -1;
    if (!wanted || start === -1) continue;
    text = text.slice(0, start) + text.slice(start + wanted.length);
    tokens += estimateContextTextTokens(wanted);
  }
  return { text, tokens };
}

export interface LoadedSkillIndex {
  tokensByOutput: Map<string, number>;
  /** First line to body; nothing where two bodies begin alike. */
  outputByHeader: Map<string, string | undefined>;
}

export function loadedSkillBodies(
  config: Pick<ContextUsageHost, 'getToolRegistry' | 'getSkillManager'>,
): LoadedSkillIndex {
  const tool = config.getToolRegistry()?.getTool(ToolNames.SKILL);
  if (!tool || !listsLoadedSkills(tool)) return indexLoadedSkillBodies([]);
  const names = tool.getLoadedSkillNames();
  const contents = tool.getLoadedSkillContents?.();
  if (contents) return indexLoadedSkillBodies([...contents]);
  const cached = config.getSkillManager()?.getCachedSkills() ?? [];
  return indexLoadedSkillBodies(cached.filter(({ name }) => names.has(name)).map(getSkillText));
}

/** What the skill tool has beside the members of every tool. */
interface LoadedSkillLister {
  getLoadedSkillNames(): ReadonlySet<string>;
  getLoadedSkillContents?(): Iterable<string>;
}

function listsLoadedSkills(tool: object): tool is LoadedSkillLister {
  return 'getLoadedSkillNames' in tool;
}

export function indexLoadedSkillBodies(bodies: string[]): LoadedSkillIndex {
  const index: LoadedSkillIndex = { tokensByOutput: new Map(), outputByHeader: new Map() };
  for (const body of bodies) {
    if (index.tokensByOutput.has(body)) continue;
    index.tokensByOutput.set(body, estimateContextTextTokens(body));
    const header = firstLine(body);
    index.outputByHeader.set(header, index.outputByHeader.has(header) ? undefined : body);
  }
  return index;
}

/** Only the skill tool's own answers count: others may quote a skill. */
function attributeSkillBodies(
  contents: Content[],
  index: LoadedSkillIndex,
): { contents: Content[]; tokens: number } {
  let tokens = 0;
  const isOther = ({ functionResponse }: Part): boolean => {
    const output = functionResponse?.response['output'];
    if (functionResponse?.name !== ToolNames.SKILL || typeof output !== 'string') return true;
    const known = index.tokensByOutput.get(output);
    if (known === undefined && !index.outputByHeader.get(firstLine(output))) return true;
    tokens += known ?? estimateContextTextTokens(output);
    return false;
  };
  const rest =
    index.tokensByOutput.size === 0
      ? contents
      : contents.map(content => ({ ...content, parts: content.parts?.filter(isOther) }));
  return { contents: rest, tokens };
}

function firstLine(text: string): string {
  return text.split('\n', 1)[0] ?? '';
}

function toContents(contents: ContentsUnion): Content[] {
  const list = Array.isArray(contents) ? contents : [contents];
  return list.map(toContent);
}

function readInstruction(instruction: SystemInstruction | undefined): string {
  if (!instruction) return '';
  return (toContent(instruction).parts ?? []).map(part => part.text ?? '').join('');
}
