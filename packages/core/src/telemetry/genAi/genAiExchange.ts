/** Writes onto the span of a model call how the model was asked and, if the user wants that, what. */
import {
  type Attributes,
  type Context,
  context,
  createContextKey,
  type Span,
} from '@opentelemetry/api';
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { ContentCapture } from './contentCapture.ts';
import {
  type CapturedContent,
  extractAnthropicContent,
  extractLlmContent,
  extractOpenAiContent,
} from './genAiContent.ts';
import { stringifyGenAiJson } from './genAiJson.ts';
import { GenAiOutputAccumulator } from './outputAccumulator.ts';
import type { GenAiAttempt, GenAiReporters } from './reporters.ts';
import {
  extractAnthropicRequestAttributes,
  extractLlmRequestAttributes,
  extractOpenAiRequestAttributes,
} from './requestAttributes.ts';

/** One call of a model. A request that a server refuses may be followed by another form of it. */
export class GenAiExchangeController {
  private readonly span: Span;
  private readonly capture: ContentCapture;
  /**
   * Belongs to the latest request only; `finish` reads this one and ignores those before it.
   */
  private output: GenAiOutputAccumulator;

  constructor(span: Span, capture: ContentCapture) {
    this.span = span;
    this.capture = capture;
    // Lets `finish` run even if no request was ever begun: an accumulator without candidates has
    // no messages, so nothing is written.
    this.output = this.createOutput();
  }

  beginRequest<Request extends object>(
    request: Request,
    extractAttributes: (request: Request) => Attributes,
    extractContent: (request: Request) => CapturedContent,
  ): GenAiOutputAccumulator {
    // Each form of the request gets a new accumulator, so pieces of an answer to a refused form
    // cannot mix with the next. A caller that still holds the earlier one writes into an object
    // that is no longer read.
    this.output = this.createOutput();
    this.span.setAttributes(extractAttributes(request));
    // Spares the work of converting a long conversation when its text may not be written. The
    // attributes above are set in either case.
    if (this.capture.isEnabled) {
      const { inputMessages, systemInstructions, toolDefinitions } = extractContent(request);
      writeJsonAttribute(this.capture, this.span, 'gen_ai.input.messages', inputMessages);
      writeJsonAttribute(this.capture, this.span, 'gen_ai.system_instructions', systemInstructions);
      writeJsonAttribute(this.capture, this.span, 'gen_ai.tool.definitions', toolDefinitions);
    }
    return this.output;
  }

  /** Called right before the span ends. */
  finish(): void {
    // This has to come before the end of the span, because a span that has ended takes no more
    // attributes.
    writeJsonAttribute(this.capture, this.span, 'gen_ai.output.messages', this.output.messages);
  }

  private createOutput(): GenAiOutputAccumulator {
    // The settings are copied here, so a change during a call does not reach an accumulator that
    // already exists. `writeJsonAttribute` reads them afresh, so switching capture off still keeps
    // the answer from being written.
    return new GenAiOutputAccumulator(this.capture.isEnabled, this.capture.maxLength);
  }
}

const EXCHANGE_KEY = createContextKey('tarn-code model exchange');

/** Gives the context for the call. A span that records nothing hides the call around it, too. */
export function createGenAiExchange(
  parent: Context,
  span: Span,
  capture: ContentCapture,
): { context: Context; controller: GenAiExchangeController } {
  const controller = new GenAiExchangeController(span, capture);
  // The key is set even when the value is undefined. If it were left alone, a reporter inside this
  // call would find the exchange of an outer call and write onto the wrong span.
  const observer = span.isRecording() ? controller : undefined;
  return { context: parent.setValue(EXCHANGE_KEY, observer), controller };
}

function getExchange(): GenAiExchangeController | undefined {
  const value = context.active().getValue(EXCHANGE_KEY);
  // The context hands back an unknown value, so the class check narrows the type and turns away
  // whatever else may lie under the key.
  return value instanceof GenAiExchangeController ? value : undefined;
}

/**
 * An attempt is what the request reporter returned: the accumulator, or undefined when no exchange
 * was active. In the latter case the answer is silently not recorded.
 */
const asOutput = (attempt: GenAiAttempt) =>
  attempt instanceof GenAiOutputAccumulator ? attempt : undefined;

/** For the code that talks to providers, which knows no spans. */
export const exchangeReporters: Omit<GenAiReporters, 'modelCall'> = {
  // Needs the context from `createGenAiExchange` to be active. The responses below do not, since
  // they go straight to the accumulator in their attempt.
  openAiRequest: request =>
    getExchange()?.beginRequest(request, extractOpenAiRequestAttributes, extractOpenAiContent),
  openAiResponse: (attempt, response) => asOutput(attempt)?.recordOpenAiResponse(response),
  openAiChunk: (attempt, chunk) => asOutput(attempt)?.recordOpenAiChunk(chunk),
  anthropicRequest: request =>
    getExchange()?.beginRequest(
      request,
      extractAnthropicRequestAttributes,
      extractAnthropicContent,
    ),
  anthropicResponse: (attempt, response) => asOutput(attempt)?.recordAnthropicResponse(response),
  llmRequest: request =>
    getExchange()?.beginRequest(request, extractLlmRequestAttributes, extractLlmContent),
  llmResponse: (attempt, response) => asOutput(attempt)?.recordLlmResponse(response),
  llmChunk: (attempt, chunk) => asOutput(attempt)?.recordLlmChunk(chunk),
};

export function writeJsonAttribute(
  { isEnabled, maxLength }: ContentCapture,
  span: Span,
  key: string,
  value: unknown,
): void {
  if (!isEnabled || value === undefined) return;
  // Serializing runs `toJSON` methods and getters of foreign values, which may throw. Telemetry
  // must not make the model call fail, so the error ends in the debug log.
  try {
    const text = stringifyGenAiJson(value, maxLength);
    if (text !== undefined) span.setAttribute(key, text);
  } catch (error) {
    logger.debug(`Failed to serialize ${key} span attribute`, error);
  }
}

/**
 * Read only when an error is logged, so it may stand below the function, as long as nothing calls
 * that while the module loads.
 */
const logger = createDebugLogger('TELEMETRY');
