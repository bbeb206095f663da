/** What fills the model's context window, measured at the request that would go out now. */
import type { Config } from '@tarn-code/core/config/config';
import { estimateContextTextTokens } from '@tarn-code/core/engine/content/tokenEstimates';
import type { GenerateContentRequest } from '@tarn-code/core/engine/contentGenerator/contentGenerator';
import {
  createContextUsageSnapshot,
  loadedSkillBodies,
  requestFunctionDeclarations,
} from '@tarn-code/core/engine/loggingContentGenerator/contextUsage';
import { parseMemoryFiles } from '@tarn-code/core/memory/contextFiles/usageRows';
import { tokenLimit } from '@tarn-code/core/models/tokenLimits';
import type { ContextUsageSnapshot } from '@tarn-code/core/telemetry/tracing/modelCallSpan';
import { t } from '../../i18n/translate.ts';

export interface ContextUsage {
  type: 'context_usage';
  model: string;
  window_size_tokens: number;
  /** As the provider has counted, with an estimate of what came since; else the sum of the parts. */
  used_tokens: number;
  breakdown: ContextUsageSnapshot['breakdown'];
  compaction_reserve_tokens: number;
  /** No provider has counted the conversation yet. */
  estimated: boolean;
  tools?: NamedTokens[];
  memory_files?: NamedTokens[];
  skills?: NamedTokens[];
}

export interface NamedTokens {
  name: string;
  tokens: number;
}

export async function collectContextData(
  config: Config,
  showDetails: boolean,
): Promise<ContextUsage> {
  const client = config.getLlmClient();
  if (!client?.isInitialized()) throw new Error(t('The session is still starting.'));
  await client.waitForStart();
  const chat = client.getChat();
  const model = config.getModel();
  const request: GenerateContentRequest = {
    model,
    contents: [...chat.getHistoryShallow()],
    config: chat.getGenerationConfig(),
  };
  const snapshot = createContextUsageSnapshot(request, config, getContextWindow(config));
  if (!snapshot) throw new Error(t('The size of the context can not be told for this model.'));
  const { window_size_tokens, breakdown, compaction_reserve_tokens } = snapshot;
  const { promptTokenCount, promptTokenCountIsEstimated = false } = chat.getTokenCounts();
  const isCounted = promptTokenCount > 0;
  return {
    type: 'context_usage',
    model,
    window_size_tokens,
    breakdown,
    compaction_reserve_tokens,
    used_tokens: isCounted ? chat.estimatePromptTokens() : sum(Object.values(breakdown)),
    estimated: !isCounted || promptTokenCountIsEstimated,
    ...(showDetails && collectDetails(config, request)),
  };
}

/** Also before somebody has signed in. */
function getContextWindow(config: Config): number {
  const settings =
    config.getContentGeneratorConfig() ?? config.getModelsConfig().getGenerationConfig();
  return settings.contextWindowSize ?? tokenLimit(config.getModel());
}

function collectDetails(
  config: Config,
  request: GenerateContentRequest,
): Required<Pick<ContextUsage, 'tools' | 'memory_files' | 'skills'>> {
  const tools = (requestFunctionDeclarations(request) ?? []).map(declaration => ({
    name: declaration.name ?? '',
    tokens: estimateContextTextTokens(JSON.stringify(declaration)),
  }));
  const folder = config.getTargetDir();
  const files = [
    ...parseMemoryFiles(config.getUserMemory(), folder, t('Instructions')),
    ...parseMemoryFiles(config.getAutoMemoryPrompt() ?? '', folder, t('Memory')),
  ];
  const { tokensByOutput } = loadedSkillBodies(config);
  const skills = (config.getSkillManager()?.getCachedSkills() ?? []).flatMap(({ name, body }) => {
    const tokens = tokensByOutput.get(body);
    return tokens === undefined ? [] : { name, tokens };
  });
  return {
    tools: sortBySize(tools),
    memory_files: sortBySize(files.map(({ path, tokens }) => ({ name: path, tokens }))),
    skills: sortBySize(skills),
  };
}

function sortBySize(rows: readonly NamedTokens[]): NamedTokens[] {
  return rows.toSorted((a, b) => b.tokens - a.tokens || a.name.localeCompare(b.name));
}

function sum(values: readonly number[]): number {
  return values.reduce((total, value) => total + value, 0);
}
