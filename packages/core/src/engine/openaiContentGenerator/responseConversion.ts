/*
 * Translates completions of an OpenAI-compatible endpoint into the engine's own response, with
 * parts, finish reason and token usage. A whole answer passes through one function, built from
 * exported helpers that also suit single pieces of a stream. The helpers keep no state; what has
 * to last between pieces lives in the thinking parser that the context may carry.
 */
import { setGenAiUsageProvenance } from '../../telemetry/genAi/reporters.ts';
import type { FunctionCall, Part } from '../content/contentTypes.ts';
import { placeId } from '../content/placeIds.ts';
import {
  type Candidate,
  FinishReason,
  type GenerateContentResponse,
  type UsageMetadata,
} from '../contentGenerator/contentGenerator.ts';
import type { RequestContext, ResponseParsingOptions } from './requestContext.ts';
import { separateSharedIds } from './sharedCallIds.ts';
import { OpeningThoughtParser, TaggedThinkingParser, type ThinkingParser } from './thinkingTags.ts';
import { readCallArguments, toArgumentText } from './toolCallArguments.ts';
import type { WireAnswer, WireCompletion, WireUsage } from './wireTypes.ts';

/** A whole answer that was not streamed. */
export function convertOpenAIResponseToLlm(
  completion: WireCompletion,
  context: RequestContext,
): GenerateContentResponse {
  // Further choices are ignored. An answer without choices gives a response with no calls and an
  // unspecified finish reason.
  const choice = completion.choices?.[0];
  const message = choice?.message ?? {};
  const calls = (message.tool_calls ?? []).flatMap((call, index): FunctionCall[] => {
    const name = call.function?.name;
    if (!name) return [];
    // The index counts nameless calls too, although they are dropped: if the first of two has no
    // name, the second still gets an id made from 1.
    const id = call.id || placeId(context.turn ?? 0, index);
    return [{ id, name, ...readCallArguments(toArgumentText(call.function?.arguments)) }];
  });
  // Thoughts and text come before the calls. Missing ids are filled in before shared ones are
  // separated, so the made-up ids are compared as well.
  return buildResponse(readResponseHead(completion), {
    parts: [
      ...convertAnswerTexts(message, context, true),
      ...separateSharedIds(calls).map((functionCall): Part => ({ functionCall })),
    ],
    finishReason: mapOpenAIFinishReasonToLlm(choice?.finish_reason),
    usage: convertUsage(completion.usage),
  });
}

export interface ResponsePieces {
  parts: Part[];
  finishReason?: FinishReason;
  usage?: UsageMetadata;
}

export type ResponseHead = Pick<
  GenerateContentResponse,
  'responseId' | 'createTime' | 'modelVersion'
>;

export function readResponseHead({ id, created, model }: WireCompletion): ResponseHead {
  // Date counts in milliseconds: a value of 60 becomes 60000, one minute after the epoch. The
  // result may be invalid and must be checked before toISOString, which throws on such dates.
  const createdAt = new Date(Number(created) * 1000);
  return {
    ...(id && { responseId: id }),
    // Some endpoints count other units than seconds, or write a date.
    ...(created && isValidDate(createdAt) && { createTime: createdAt.toISOString() }),
    ...(model && { modelVersion: model }),
  };
}

export function buildResponse(
  head: ResponseHead,
  { parts, finishReason, usage }: ResponsePieces,
): GenerateContentResponse {
  const candidate: Candidate = {
    content: { role: 'model', parts },
    index: 0,
    safetyRatings: [],
  };
  // Finish reason and usage are set only when given, so a piece without them doesn't carry empty
  // keys.
  if (finishReason) candidate.finishReason = finishReason;
  const response: GenerateContentResponse = {
    ...head,
    promptFeedback: { safetyRatings: [] },
    candidates: [candidate],
  };
  if (usage) response.usageMetadata = usage;
  return response;
}

/** Thoughts and text of an answer, or of a piece of one. */
export function convertAnswerTexts(
  { content, refusal, reasoning_content: thoughts, reasoning }: WireAnswer,
  context: RequestContext,
  final: boolean,
): Part[] {
  // Some endpoints send the same thoughts under both names.
  const thought = asText(thoughts) || asText(reasoning);
  // The refusal is used only when the content is no list and has no text; it then appears as
  // ordinary text.
  const text = Array.isArray(content)
    ? content.map(part => asText(part.text)).join('')
    : asText(content) || asText(refusal);
  return [
    ...(thought ? [{ text: thought, thought: true }] : []),
    ...convertOpenAITextToParts(text, context, final),
  ];
}

export function convertOpenAITextToParts(
  text: string,
  context: RequestContext,
  final = true,
): Part[] {
  const { taggedThinkingParser, responseParsingOptions } = context;
  const parser = taggedThinkingParser ?? createThinkingParser(responseParsingOptions);
  // A parser from the context has seen earlier pieces and may see more, so the caller says when
  // the text ends. A parser made here sees just this one text, which is therefore always final.
  return parser.parse(text, taggedThinkingParser ? final : true);
}

export function createThinkingParser(options: ResponseParsingOptions | undefined): ThinkingParser {
  return options?.taggedThinkingTags ? new TaggedThinkingParser() : new OpeningThoughtParser();
}

/** Providers name cached tokens in three ways. */
export function convertUsage(usage: WireUsage | null | undefined): UsageMetadata | undefined {
  if (!usage) return undefined;
  const { prompt_tokens: input, completion_tokens: output, total_tokens: total } = usage;
  // An object without any of the three counts is treated like no usage at all, rather than
  // reported as zeros.
  if (input === undefined && output === undefined && total === undefined) return undefined;
  const cached =
    usage.prompt_tokens_details?.cached_tokens ??
    usage.prompt_cache_hit_tokens ??
    usage.cached_tokens;
  const thoughts = usage.completion_tokens_details?.reasoning_tokens;
  // A missing total is the sum of the other two: 10 and 5 give 15.
  const converted: UsageMetadata = {
    promptTokenCount: input ?? 0,
    candidatesTokenCount: output ?? 0,
    totalTokenCount: total ?? (input ?? 0) + (output ?? 0),
    cachedContentTokenCount: cached ?? 0,
    ...(typeof thoughts === 'number' && { thoughtsTokenCount: thoughts }),
  };
  // The count above is 0 both when nothing was cached and when the provider said nothing; this
  // note keeps the two apart.
  setGenAiUsageProvenance(converted, { cachedInputTokensReported: typeof cached === 'number' });
  return converted;
}

/**
 * Letter case doesn't matter. Missing and unknown reasons become unspecified, so they never pass
 * for a normal stop.
 */
export function mapOpenAIFinishReasonToLlm(reason: unknown): FinishReason {
  const known = typeof reason === 'string' ? FINISH_REASONS.get(reason.toLowerCase()) : undefined;
  return known ?? FinishReason.FINISH_REASON_UNSPECIFIED;
}

/**
 * The way back loses detail: whatever is neither the token limit nor a filter becomes "stop", an
 * absent reason included.
 */
export function mapLlmFinishReasonToOpenAI(reason: string | undefined): string {
  if (reason === FinishReason.MAX_TOKENS) return 'length';
  return reason && FILTERED.includes(reason) ? 'content_filter' : 'stop';
}

const FINISH_REASONS: ReadonlyMap<string, FinishReason> = new Map([
  ['stop', FinishReason.STOP],
  ['length', FinishReason.MAX_TOKENS],
  ['max_tokens', FinishReason.MAX_TOKENS],
  ['content_filter', FinishReason.SAFETY],
  ['function_call', FinishReason.STOP],
  ['tool_calls', FinishReason.STOP],
]);

const FILTERED: readonly string[] = [
  'SAFETY',
  'RECITATION',
  'BLOCKLIST',
  'PROHIBITED_CONTENT',
  'SPII',
  'IMAGE_SAFETY',
  'IMAGE_RECITATION',
  'IMAGE_PROHIBITED_CONTENT',
  'IMAGE_OTHER',
];

function isValidDate(date: Date): boolean {
  return !Number.isNaN(date.getTime());
}

/**
 * Null and values of an unexpected type count as empty, so the texts can be combined without
 * further checks.
 */
function asText(value: unknown): string {
  return typeof value === 'string' ? value : '';
}
