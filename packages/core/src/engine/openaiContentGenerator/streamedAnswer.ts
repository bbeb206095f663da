import type { Part } from '../content/contentTypes.ts';
import { setToolCallPreparations } from '../content/toolCallPreparations.ts';
import {
  FinishReason,
  type GenerateContentResponse,
  type UsageMetadata,
} from '../contentGenerator/contentGenerator.ts';
import type { RequestContext } from './requestContext.ts';
import {
  buildResponse,
  convertAnswerTexts,
  convertUsage,
  mapOpenAIFinishReasonToLlm,
  type ResponseHead,
  readResponseHead,
} from './responseConversion.ts';
import { StreamingToolCallParser } from './streamingToolCallParser.ts';
import { toArgumentText } from './toolCallArguments.ts';
import type { WireCompletion } from './wireTypes.ts';

/** Turns the chunks of one stream into responses. Tool calls wait until they are whole. */
export class StreamedAnswer {
  private readonly context: RequestContext;
  private readonly toolCalls = new StreamingToolCallParser();
  /** All chunks of a stream begin alike, so this is read once. */
  private head: ResponseHead | undefined;
  private finishReason: FinishReason | undefined;
  private usage: UsageMetadata | undefined;

  constructor(context: RequestContext) {
    this.context = context;
  }

  /** The provider has said that nothing more of the answer comes. */
  get isFinished(): boolean {
    return this.finishReason !== undefined;
  }

  /** What can be shown already: text, or that a call has begun. */
  push(chunk: WireCompletion): GenerateContentResponse | undefined {
    this.head ??= readResponseHead(chunk);
    if (chunk.usage) this.usage = convertUsage(chunk.usage) ?? this.usage;
    const choice = chunk.choices?.[0];
    if (!choice) return undefined;
    if (choice.finish_reason) this.finishReason = mapOpenAIFinishReasonToLlm(choice.finish_reason);
    const answer = choice.delta ?? choice.message ?? {};
    const pieces = Array.isArray(answer.tool_calls) ? answer.tool_calls.filter(Boolean) : [];
    for (const { index, id: callId, function: call } of pieces) {
      const { name, arguments: text } = call ?? {};
      this.toolCalls.addChunk(index, toArgumentText(text), callId || undefined, name || undefined);
    }
    const parts = convertAnswerTexts(answer, this.context, false);
    const begunCalls = pieces.length > 0 ? this.toolCalls.takeBegunCalls() : [];
    if (parts.length === 0 && begunCalls.length === 0) return undefined;
    const response = buildResponse(this.head, { parts });
    setToolCallPreparations(response, begunCalls);
    return response;
  }

  /** Tool calls, usage and the reason for the end, as far as the provider sent any of them. */
  end(): GenerateContentResponse | undefined {
    const rest = this.context.taggedThinkingParser?.parse('', true) ?? [];
    const calls = this.toolCalls
      .getCompletedToolCalls(this.context.turn)
      .map((functionCall): Part => ({ functionCall }));
    const parts = [...rest, ...calls];
    // Providers say "stop" also when the output limit cut the arguments of a call.
    const finishReason = this.toolCalls.hasIncompleteToolCalls()
      ? FinishReason.MAX_TOKENS
      : this.finishReason;
    const { usage } = this;
    if (parts.length === 0 && !finishReason && !usage) return undefined;
    return buildResponse(this.head ?? {}, { parts, finishReason, usage });
  }
}
