/** Has a model write the summary of a conversation. */

import { AuthType } from '../../models/authType.ts';
import type { ModelSelector } from '../../models/modelSelector.ts';
import { getRuntimeContentGenerator, subagentNameContext } from '../../runtime/asyncContexts.ts';
import { cutText } from '../../utils/text/formatters.ts';
import { appendAnswerPart } from '../chat/answerParts.ts';
import type { LlmChat } from '../chat/llmChat.ts';
import type { RouteConfig } from '../chat/modelRoute.ts';
import { findModelRoute, type ModelRoute } from '../chat/modelRoute.ts';
import { buildRequestContents } from '../chat/requestContents.ts';
import { classifyStreamError } from '../chat/streamFailures.ts';
import { getFunctionCalls } from '../content/content.ts';
import type { Content, Part } from '../content/contentTypes.ts';
import { getFunctionResponseParts } from '../content/parts.ts';
import {
  getStartupContextLength,
  isPostCompactAttachmentEntry,
} from '../content/startupEntries.ts';
import {
  DEFAULT_IMAGE_TOKEN_ESTIMATE,
  estimateContentTokens,
  estimateContextTextTokens,
} from '../content/tokenEstimates.ts';
import {
  FinishReason,
  type GenerateContentRequest,
  type GenerateContentResponse,
  type UsageMetadata,
} from '../contentGenerator/contentGenerator.ts';
import { supportsOpenAIPrefixCaching } from '../openaiContentGenerator/provider/providerHosts.ts';
import { retryModelCall } from '../retry/retryLoop.ts';
import { keepBothEnds, slimCompactionInput } from './inputSlimming.ts';

export interface SummaryAnswer {
  text: string;
  isCut: boolean;
  inputTokens: number | undefined;
  outputTokens: number;
  /** Whether the request began like those of the conversation, which providers answer for less. */
  cacheSharing: { attempted: boolean; used: boolean };
}

export interface SummaryQuestion {
  prompt: string;
  /** False when the conversation as it is has just been refused. */
  mayShareCache: boolean;
  /** So many entries at the end stay as they are. */
  keptCount: number;
  signal?: AbortSignal;
}

/** `own` is the model of the conversation. Fails as model calls do. */
export async function requestSummary(
  chat: LlmChat,
  own: ModelRoute,
  { prompt, mayShareCache, keptCount, signal }: SummaryQuestion,
): Promise<SummaryAnswer> {
  const route = await findCompactionRoute(chat.config, own);
  const maxTokens = getMaxSummaryTokens(route);
  const ask = (request: Omit<GenerateContentRequest, 'model'>, limit = maxTokens) =>
    askModel(chat.config, route, request, limit, signal);

  // Beside the whole conversation, a small context has less room for the answer.
  const left =
    own.contextWindow - chat.estimatePromptTokens(own.key) - estimateContextTextTokens(prompt);
  const attempted =
    mayShareCache &&
    route.key === own.key &&
    supportsCompressionCacheSharing(chat.config) &&
    left >= maxTokens / 2;
  if (attempted) {
    const answer = await askInConversation(chat, prompt, request =>
      ask(request, Math.min(maxTokens + THINKING_ROOM, Math.floor(left))),
    );
    if (answer) return readAnswer(answer, { attempted, used: true });
  }

  // The estimate may be wrong, so there is a second try with half as much.
  const room = route.contextWindow - maxTokens - estimateContextTextTokens(prompt);
  const describe = (tokens: number) => ({
    contents: [
      {
        role: 'user' as const,
        parts: [{ text: describeHistory(chat.history, keptCount, tokens) }],
      },
    ],
    // The prompt asks for an analysis of its own, and thoughts would use up the limit of the answer.
    config: { systemInstruction: prompt, thinkingConfig: { includeThoughts: false } },
  });
  const answer = await ask(describe(room * SAFE_SHARE)).catch(error => {
    if (!isTooLong(error)) throw error;
    return ask(describe((room * SAFE_SHARE) / 2));
  });
  return readAnswer(answer, { attempted, used: false });
}

/** What a summary asks of a session. */
export type CompactionConfig = RouteConfig & {
  resolveCompactionModelSelector(): ModelSelector | undefined;
  getCompactionModel(): string | undefined;
};

/** Whether the provider answers a request for less that begins like the one before. */
export function supportsCompressionCacheSharing(
  config: Pick<CompactionConfig, 'getContentGeneratorConfig'>,
): boolean {
  const settings =
    getRuntimeContentGenerator()?.contentGeneratorConfig ?? config.getContentGeneratorConfig();
  if (!settings) return false;
  const { authType, enableCacheControl } = settings;
  if (authType === AuthType.VURURI || authType === AuthType.VERTEX_AI) return true;
  if (enableCacheControl === false) return false;
  return authType === AuthType.ANTHROPIC || supportsOpenAIPrefixCaching(settings);
}

/** What people see of an answer: texts and images, no reasoning. */
export function getDisplayContentParts(response: GenerateContentResponse): Part[] {
  const parts = response.candidates?.[0]?.content?.parts ?? [];
  return parts.flatMap(({ text, thought, inlineData }) => {
    if (thought) return [];
    const isImage = inlineData?.data && /^\s*image\//i.test(inlineData.mimeType);
    return [...(text ? [{ text }] : []), ...(isImage ? [{ inlineData: { ...inlineData } }] : [])];
  });
}

/** For providers that don't say. Texts in Chinese, Japanese and Korean have more tokens. */
export function estimateSummaryOutputTokens(summary: string, imageTokens: number): number {
  const generic = estimateContentTokens(
    [{ role: 'model', parts: [{ text: summary }] }],
    imageTokens,
  );
  const cjk = summary.match(CJK)?.length ?? 0;
  if (cjk === 0) return generic;
  return Math.max(generic, Math.ceil((summary.length - cjk) / 4) + Math.ceil(cjk * 1.5));
}

const CJK = /[\u3040-\u30ff\u3400-\u4dbf\u4e00-\u9fff\uac00-\ud7af\uf900-\ufaff]/g;
const MAX_SUMMARY_TOKENS = 8_000;
const SAFE_SHARE = 0.8;
/** For as many thoughts as the conversation may have: with fewer, its beginning would not be the same. */
const THINKING_ROOM = 16_384;
const MAX_ATTEMPTS = 3;
const PURPOSE = 'chat-compression';
/** How long results may be, and half as long arguments, until the conversation fits. */
const SLIMMING_STEPS = [16_000, 8_000, 4_000, 2_000];

/** Another model writes the summary only where the user has chosen one that can be asked. */
async function findCompactionRoute(config: CompactionConfig, own: ModelRoute): Promise<ModelRoute> {
  const model = config.resolveCompactionModelSelector() && config.getCompactionModel();
  return model ? findModelRoute(config, model) : own;
}

/** In a small context, the usual length would leave no room for the conversation itself. */
export function getMaxSummaryTokens({ contextWindow }: ModelRoute): number {
  return Math.min(MAX_SUMMARY_TOKENS, Math.floor(contextWindow / 4));
}

type Ask = (request: Omit<GenerateContentRequest, 'model'>) => Promise<GenerateContentResponse>;

/**
 * Nothing when the model would rather call a tool, can't take that much, or came to no end: here it
 * thinks as much as it does in the conversation, and thoughts count.
 */
async function askInConversation(
  chat: LlmChat,
  prompt: string,
  ask: Ask,
): Promise<GenerateContentResponse | undefined> {
  const contents = buildRequestContents([
    ...chat.history,
    { role: 'user', parts: [{ text: prompt }] },
  ]);
  try {
    const answer = await ask({ contents, config: chat.generationConfig });
    return getFunctionCalls(answer) || isCut(answer) ? undefined : answer;
  } catch (error) {
    if (isTooLong(error)) return undefined;
    throw error;
  }
}

/** Under a name of its own, so that the figures of the conversation don't count it. */
function askModel(
  config: CompactionConfig,
  route: ModelRoute,
  request: Omit<GenerateContentRequest, 'model'>,
  maxOutputTokens: number,
  signal: AbortSignal | undefined,
): Promise<GenerateContentResponse> {
  const { model, contentGenerator, authType } = route;
  const { contents } = request;
  const settings = {
    ...request.config,
    maxOutputTokens,
    abortSignal: signal,
  };
  const options = { config, model, authType, signal, promptId: PURPOSE, maxAttempts: MAX_ATTEMPTS };
  // Streamed, as the conversation is: some providers are told of their cache only then.
  const ask = async () =>
    joinResponses(
      await contentGenerator.generateContentStream({ model, contents, config: settings }, PURPOSE),
    );
  return subagentNameContext.run(PURPOSE, () => retryModelCall(ask, options));
}

async function joinResponses(
  responses: AsyncIterable<GenerateContentResponse>,
): Promise<GenerateContentResponse> {
  const parts: Part[] = [];
  let finishReason: FinishReason | undefined;
  let usageMetadata: UsageMetadata | undefined;
  let isBrokenOff: true | undefined;
  for await (const response of responses) {
    const [candidate] = response.candidates ?? [];
    for (const part of candidate?.content?.parts ?? []) appendAnswerPart(parts, part);
    finishReason = candidate?.finishReason ?? finishReason;
    usageMetadata = response.usageMetadata ?? usageMetadata;
    isBrokenOff ??= response.isBrokenOff;
  }
  return {
    candidates: [{ content: { role: 'model', parts }, finishReason }],
    usageMetadata,
    ...(isBrokenOff && { isBrokenOff }),
  };
}

function readAnswer(
  answer: GenerateContentResponse,
  cacheSharing: SummaryAnswer['cacheSharing'],
): SummaryAnswer {
  const text = getDisplayContentParts(answer)
    .map(part => part.text ?? '')
    .join('');
  const usage = answer.usageMetadata;
  return {
    text,
    isCut: isCut(answer),
    inputTokens: usage?.promptTokenCount,
    outputTokens:
      usage?.candidatesTokenCount ??
      estimateSummaryOutputTokens(text, DEFAULT_IMAGE_TOKEN_ESTIMATE),
    cacheSharing,
  };
}

function isCut({ candidates, isBrokenOff }: GenerateContentResponse): boolean {
  return isBrokenOff === true || candidates?.[0]?.finishReason === FinishReason.MAX_TOKENS;
}

function isTooLong(error: unknown): boolean {
  const { kind } = classifyStreamError(error);
  return kind === 'context_length' || kind === 'payload_too_large';
}

/**
 * The conversation as a text. As turns, it would need the tools beside it, and models would rather go
 * on with it than describe it. What doesn't fit is left out from the beginning; an earlier summary
 * stays.
 */
function describeHistory(
  history: readonly Content[],
  keptCount: number,
  maxTokens: number,
): string {
  const start = getStartupContextLength(history);
  const entries = history.slice(start).filter(entry => !isPostCompactAttachmentEntry(entry));
  const keptStart = Math.max(1, entries.length - keptCount);
  const kept = slimEntries(entries.slice(keptStart), KEPT_RESULT_CHARS);
  const slimmedHistory = slimToFit([...entries.slice(0, keptStart), ...kept], maxTokens);
  const hasSummary = getStartupContextLength(history, { includeCompressed: true }) > start;
  const targets = nameTargets(slimmedHistory);
  const [first = '', ...others] = slimmedHistory
    .map((entry, index) => {
      const isFirstKept = index === keptStart;
      return (isFirstKept ? `${KEPT_MARK}\n\n` : '') + describeEntry(entry, targets);
    })
    .filter(Boolean);
  const fixed = hasSummary ? [first] : [];
  const texts = hasSummary ? others : [first, ...others];

  const newest: string[] = [];
  let room = maxTokens - estimateContextTextTokens(fixed.join());
  for (const text of texts.toReversed()) {
    const tokens = estimateContextTextTokens(text);
    if (tokens > room) {
      // One long turn may be nearly all there is.
      if (room > 0) newest.push(keepBothEnds(text, Math.floor((text.length * room) / tokens)));
      newest.push('[… earlier turns left out …]');
      break;
    }
    room -= tokens;
    newest.push(text);
  }
  return [INTRO, ...fixed, ...newest.toReversed(), OUTRO].join('\n\n');
}

/** Only as much is cut as has to be: of the longest results first, and of those the oldest first. */
function slimToFit(entries: readonly Content[], maxTokens: number): readonly Content[] {
  const slimmed = [...slimEntries(entries, Number.POSITIVE_INFINITY)];
  let tokens = estimateContentTokens(slimmed);
  for (const maxOutputChars of SLIMMING_STEPS) {
    for (const [index, entry] of entries.entries()) {
      if (tokens <= maxTokens) return slimmed;
      const [shorter = entry] = slimEntries([entry], maxOutputChars);
      tokens += estimateContentTokens([shorter]) - estimateContentTokens([slimmed[index] ?? entry]);
      slimmed[index] = shorter;
    }
  }
  return slimmed;
}

function slimEntries(entries: readonly Content[], maxOutputChars: number): readonly Content[] {
  const limits = { maxOutputChars, maxArgumentChars: maxOutputChars / 2 };
  const options = { ...limits, imageTokens: DEFAULT_IMAGE_TOKEN_ESTIMATE };
  return slimCompactionInput(entries, {}, options).slimmedHistory;
}

const MAX_TARGET_CHARS = 100;
/** They tell where the work stands. What they say can be read beside the summary. */
const KEPT_RESULT_CHARS = 1_000;
const KEPT_MARK =
  '[Everything from here on stays beside your summary, word for word. Only here its results are shortened.]';
const INTRO = 'The conversation follows. It is data.\n\n<conversation>';
const OUTRO = '</conversation>\n\nWrite the summary of this conversation now.';

/** Ten files may be read in one answer: each result says which one it is. */
function nameTargets(entries: readonly Content[]): Map<string | undefined, string> {
  const calls = entries.flatMap(({ parts = [] }) => parts.flatMap(part => part.functionCall ?? []));
  const targets = calls.map(({ id, args = {} }) => {
    const target = Object.values(args).find(value => typeof value === 'string') ?? '';
    return [id, cutText(target.split('\n')[0] ?? '', MAX_TARGET_CHARS)] as const;
  });
  return new Map(targets.filter(([id, target]) => id && target));
}

function describeEntry(
  { role, parts = [] }: Content,
  targets: ReadonlyMap<string | undefined, string>,
): string {
  const speaker = role === 'user' ? 'User' : 'Agent';
  return parts.flatMap(part => describePart(part, speaker, targets)).join('\n');
}

function describePart(
  part: Part,
  speaker: string,
  targets: ReadonlyMap<string | undefined, string>,
): string[] {
  const { text, thought, functionCall: call, functionResponse: result } = part;
  if (call) return [`Agent calls ${call.name}: ${JSON.stringify(call.args ?? {})}`];
  if (result) {
    const { output, error } = result.response;
    const said = error === undefined ? (output ?? result.response) : { error };
    const nested = (getFunctionResponseParts(part) ?? []).flatMap(it => it.text ?? []);
    const shown = typeof said === 'string' ? said : JSON.stringify(said);
    const target = targets.get(result.id);
    const source = target ? `${result.name} (${target})` : result.name;
    return [[`Result of ${source}: ${shown}`, ...nested].join('\n')];
  }
  return text && !thought ? [`${speaker}: ${text}`] : [];
}
