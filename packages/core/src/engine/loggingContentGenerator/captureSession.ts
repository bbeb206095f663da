/** Keeps what was said to a model and what it answered, in the form of OpenAI chat completions. */
import { createDebugLogger } from '../../log/debugLogger.ts';
import { requestCaptureContext } from '../../runtime/asyncContexts.ts';
import { registerCleanup } from '../../runtime/exitCleanup.ts';
import { normalizeError } from '../../utils/errors/errors.ts';
import type { Part } from '../content/contentTypes.ts';
import type {
  Candidate,
  GenerateContentRequest,
  GenerateContentResponse,
} from '../contentGenerator/contentGenerator.ts';
import type { ContentGeneratorConfig } from '../contentGenerator/contentGeneratorConfig.ts';
import {
  createRequestContext,
  type RequestContext,
} from '../openaiContentGenerator/requestContext.ts';
import { convertLlmRequestToOpenAI } from '../openaiContentGenerator/requestConversion.ts';
import { mapLlmFinishReasonToOpenAI } from '../openaiContentGenerator/responseConversion.ts';
import { convertLlmToolsToOpenAI } from '../openaiContentGenerator/toolConversion.ts';
import {
  contextForPromptId,
  resolveOpenAILogDir,
  writeRequestCapture,
} from '../transport/requestCapture.ts';

export interface CaptureSession {
  /** Runs the call so that its request is seen as it goes over the wire. */
  wrap<T>(call: () => T): T;
  /** That request, or for other protocols one built from what the caller asked. */
  resolve(request: GenerateContentRequest): Promise<object | undefined>;
}

/** Writes the interactions of one generator. Its failures are no failures of the requests. */
export class InteractionCapture {
  private readonly config: ContentGeneratorConfig;
  private readonly folder: string;

  constructor(config: ContentGeneratorConfig, workingDir: string) {
    this.config = config;
    this.folder = resolveOpenAILogDir(config.openAILoggingDir, workingDir);
  }

  startCaptureSession(): CaptureSession {
    let sent: object | undefined;
    const keep = (wireRequest: object): void => {
      sent = wireRequest;
    };
    return {
      wrap: call => requestCaptureContext.run(keep, call),
      resolve: async request => sent ?? this.buildOpenAIRequestForLogging(request),
    };
  }

  async buildOpenAIRequestForLogging(request: GenerateContentRequest): Promise<object> {
    const { config = {} } = request;
    const context = this.createLoggingRequestContext(request.model);
    const sampling = {
      temperature: config.temperature,
      top_p: config.topP,
      max_tokens: config.maxOutputTokens,
      presence_penalty: config.presencePenalty,
      frequency_penalty: config.frequencyPenalty,
    };
    return {
      model: request.model,
      messages: convertLlmRequestToOpenAI(request, context, { cleanOrphanToolCalls: false }),
      ...(config.tools && {
        tools: await convertLlmToolsToOpenAI(config.tools, this.config.schemaCompliance ?? 'auto'),
      }),
      ...Object.fromEntries(Object.entries(sampling).filter(([, value]) => value !== undefined)),
    };
  }

  createLoggingRequestContext(model: string): RequestContext {
    return createRequestContext(this.config, model, 0);
  }

  async logOpenAIInteraction(
    session: CaptureSession,
    request: GenerateContentRequest,
    promptId: string,
    outcome: { response?: GenerateContentResponse; error?: unknown },
  ): Promise<void> {
    const writing = this.write(session, request, promptId, outcome);
    // No request waits for it, but the program doesn't end before.
    const unregister = registerCleanup(() => writing);
    try {
      await writing;
    } catch (error) {
      debugLogger.warn('Failed to capture an interaction:', error);
    } finally {
      unregister();
    }
  }

  private async write(
    session: CaptureSession,
    request: GenerateContentRequest,
    promptId: string,
    { response, error }: { response?: GenerateContentResponse; error?: unknown },
  ): Promise<void> {
    await writeRequestCapture(this.folder, {
      context: contextForPromptId(promptId),
      request: await session.resolve(request),
      ...(response && { response: toOpenAICompletion(response) }),
      ...(error !== undefined && { error: normalizeError(error) }),
    });
  }
}

/** Puts the chunks of a stream together. Only used while interactions are captured. */
export class CapturedAnswer {
  private readonly parts: Part[] = [];
  private last: GenerateContentResponse = {};
  private ending: Candidate = {};

  add(chunk: GenerateContentResponse): void {
    this.last = { ...this.last, ...chunk };
    const candidate = chunk.candidates?.[0];
    if (candidate?.finishReason) this.ending = { finishReason: candidate.finishReason };
    for (const part of candidate?.content?.parts ?? []) {
      const previous = this.parts.at(-1);
      const isSameKind = Boolean(previous?.thought) === Boolean(part.thought);
      if (isSameKind && previous?.text && part.text) previous.text += part.text;
      else this.parts.push({ ...part });
    }
  }

  get response(): GenerateContentResponse {
    const content = { role: 'model' as const, parts: this.parts };
    return { ...this.last, candidates: [{ ...this.ending, content }] };
  }
}

function toOpenAICompletion(response: GenerateContentResponse): object {
  const { responseId, createTime, modelVersion, usageMetadata: usage } = response;
  return {
    id: responseId,
    object: 'chat.completion',
    created: createTime ? Math.floor(Date.parse(createTime) / 1000) : undefined,
    model: modelVersion,
    choices: (response.candidates ?? []).map(({ content, finishReason }, index) => ({
      index,
      message: toMessage(content?.parts ?? []),
      finish_reason: finishReason ? mapLlmFinishReasonToOpenAI(finishReason) : null,
    })),
    ...(usage && {
      usage: {
        prompt_tokens: usage.promptTokenCount,
        completion_tokens: usage.candidatesTokenCount,
        total_tokens: usage.totalTokenCount,
        prompt_tokens_details: { cached_tokens: usage.cachedContentTokenCount },
        completion_tokens_details: { reasoning_tokens: usage.thoughtsTokenCount },
      },
    }),
  };
}

function toMessage(parts: Part[]): object {
  const joinTexts = (isThought: boolean) =>
    parts
      .filter(part => Boolean(part.thought) === isThought)
      .map(part => part.text ?? '')
      .join('');
  const thoughts = joinTexts(true);
  const calls = parts.flatMap(({ functionCall }) => functionCall ?? []);
  return {
    role: 'assistant',
    content: joinTexts(false) || null,
    ...(thoughts && { reasoning_content: thoughts }),
    ...(calls.length > 0 && {
      tool_calls: calls.map(({ id, name, args = {}, argsError }) => ({
        id,
        type: 'function',
        function: { name, arguments: argsError?.text ?? JSON.stringify(args) },
      })),
    }),
  };
}

const debugLogger = createDebugLogger('LOGGING_CONTENT_GENERATOR');
