/*
 * Turns Anthropic answers into the response shape that the rest of the engine reads. A whole
 * answer is converted block by block and then wrapped by `buildLlmChunk`, which the stream reader
 * also uses, so both ways give the same envelope. Blocks that carry nothing usable vanish, and
 * optional fields are left out rather than set to undefined.
 */
import type { Part } from '../content/contentTypes.ts';
import {
  FinishReason,
  type GenerateContentResponse,
} from '../contentGenerator/contentGenerator.ts';
import { takeCallArguments } from '../openaiContentGenerator/toolCallArguments.ts';
import type { AnthropicAnswer, AnthropicAnswerBlock } from './anthropicTypes.ts';
import { buildAnthropicUsageMetadata, readAnthropicUsage } from './anthropicUsage.ts';

/** A whole answer that was not streamed. */
export function convertAnthropicResponseToLlm(answer: AnthropicAnswer): GenerateContentResponse {
  return buildLlmChunk({
    parts: (answer.content ?? []).flatMap(convertAnswerBlock),
    responseId: answer.id,
    model: answer.model,
    stopReason: answer.stop_reason,
    usageMetadata: answer.usage && buildAnthropicUsageMetadata(readAnthropicUsage(answer.usage)),
  });
}

function convertAnswerBlock(block: AnthropicAnswerBlock): Part[] {
  const { type, text, thinking = '', signature, id, name, input } = block;
  if (type === 'text' && text) return [{ text }];
  // A thought without text is kept if it has a signature, since the signature has to go back with
  // the history.
  if (type === 'thinking' && (thinking || signature)) {
    return [{ text: thinking, thought: true, ...(signature && { thoughtSignature: signature }) }];
  }
  if (type === 'redacted_thinking') return toHiddenThought(block);
  if (type !== 'tool_use') return [];
  return [{ functionCall: { id, name, ...takeCallArguments(input) } }];
}

/**
 * The data is unreadable here and is only carried along, so that it can be returned unchanged.
 * Without data there is nothing to return, and no part.
 */
export function toHiddenThought({ data }: AnthropicAnswerBlock): Part[] {
  return data ? [{ thought: true, hiddenThought: data }] : [];
}

export interface LlmChunkPieces {
  parts?: Part[];
  responseId?: string;
  model?: string;
  stopReason?: string | null;
  usageMetadata?: GenerateContentResponse['usageMetadata'];
}

/**
 * Without parts the candidate still exists, with an empty list, so a chunk may carry just a finish
 * reason or usage.
 */
export function buildLlmChunk(pieces: LlmChunkPieces): GenerateContentResponse {
  const { parts = [], responseId, model, stopReason, usageMetadata } = pieces;
  const finishReason = mapAnthropicFinishReasonToLlm(stopReason);
  return {
    ...(responseId && { responseId }),
    createTime: String(Date.now()),
    ...(model && { modelVersion: model }),
    promptFeedback: { safetyRatings: [] },
    candidates: [
      {
        content: { role: 'model', parts },
        index: 0,
        safetyRatings: [],
        ...(finishReason && { finishReason }),
      },
    ],
    ...(usageMetadata && { usageMetadata }),
  };
}

export function mapAnthropicFinishReasonToLlm(
  stopReason: string | null | undefined,
): FinishReason | undefined {
  if (!stopReason) return undefined;
  // An unknown reason still marks the answer as ended. Only a missing one gives undefined, which
  // stands for an answer that is not finished.
  return FINISH_REASONS.get(stopReason) ?? FinishReason.FINISH_REASON_UNSPECIFIED;
}

/**
 * Tool use counts as a normal stop; that calls are waiting is seen from the parts.
 */
const FINISH_REASONS: ReadonlyMap<string, FinishReason> = new Map([
  ['end_turn', FinishReason.STOP],
  ['stop_sequence', FinishReason.STOP],
  ['tool_use', FinishReason.STOP],
  ['max_tokens', FinishReason.MAX_TOKENS],
  ['model_context_window_exceeded', FinishReason.MAX_TOKENS],
  ['content_filter', FinishReason.SAFETY],
  ['refusal', FinishReason.SAFETY],
]);
