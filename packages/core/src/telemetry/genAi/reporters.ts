/**
 * The border between model requests and their traces. Tracing installs its reporters here when it
 * is switched on; without them every call does nothing. A reporter that fails never disturbs the
 * request it reports.
 */
import type {
  GenerateContentRequest,
  GenerateContentResponse,
  UsageMetadata,
} from '../../engine/contentGenerator/contentGenerator.ts';
import { warn } from '../../utils/warnings.ts';

/** Stands for one request on the wire. Only tracing knows what is behind it. */
export type GenAiAttempt = object;

export interface GenAiReporters {
  openAiRequest(request: object): GenAiAttempt | undefined;
  openAiResponse(attempt: GenAiAttempt, response: object): void;
  openAiChunk(attempt: GenAiAttempt, chunk: object): void;
  anthropicRequest(request: object): GenAiAttempt | undefined;
  anthropicResponse(attempt: GenAiAttempt, response: object): void;
  llmRequest(request: GenerateContentRequest): GenAiAttempt | undefined;
  llmResponse(attempt: GenAiAttempt, response: GenerateContentResponse): void;
  llmChunk(attempt: GenAiAttempt, chunk: GenerateContentResponse): void;
  /** Opens the span of one model call, in which the attempts above are made. */
  modelCall(details: ModelCallDetails): ModelCallSpan | undefined;
}

export interface ModelCallDetails {
  provider: string;
  operation: string;
  outputType?: string;
  model: string;
  promptId: string;
  streaming: boolean;
  /** How the request fills the model's context window. */
  contextUsage?: object;
}

export interface ModelCallSpan {
  /** Runs a step of the call as part of the span. */
  run<T>(step: () => T): T;
  end(outcome: ModelCallOutcome): void;
}

export interface ModelCallOutcome {
  responseId?: string;
  responseModel?: string;
  usage?: object;
  finishReasons?: readonly string[];
  timeToFirstTokenMs?: number;
  error?: unknown;
}

export function setGenAiReporters(reporters: Partial<GenAiReporters> | undefined): void {
  installed = reporters ?? {};
}

let installed: Partial<GenAiReporters> = {};

export function reportOpenAiRequest(request: object): GenAiAttempt | undefined {
  return quietly(() => installed.openAiRequest?.(request));
}

export function reportOpenAiResponse(attempt: GenAiAttempt | undefined, response: object): void {
  if (attempt) quietly(() => installed.openAiResponse?.(attempt, response));
}

export function reportOpenAiChunk(attempt: GenAiAttempt | undefined, chunk: object): void {
  if (attempt) quietly(() => installed.openAiChunk?.(attempt, chunk));
}

export function reportAnthropicRequest(request: object): GenAiAttempt | undefined {
  return quietly(() => installed.anthropicRequest?.(request));
}

export function reportAnthropicResponse(attempt: GenAiAttempt | undefined, response: object): void {
  if (attempt) quietly(() => installed.anthropicResponse?.(attempt, response));
}

export function reportLlmRequest(request: GenerateContentRequest): GenAiAttempt | undefined {
  return quietly(() => installed.llmRequest?.(request));
}

export function reportLlmResponse(
  attempt: GenAiAttempt | undefined,
  response: GenerateContentResponse,
): void {
  if (attempt) quietly(() => installed.llmResponse?.(attempt, response));
}

export function reportLlmChunk(
  attempt: GenAiAttempt | undefined,
  chunk: GenerateContentResponse,
): void {
  if (attempt) quietly(() => installed.llmChunk?.(attempt, chunk));
}

export function startModelCall(details: ModelCallDetails): ModelCallSpan | undefined {
  return quietly(() => installed.modelCall?.(details));
}

/** What a provider said about cached input, beyond the figures that all providers share. */
export interface GenAiUsageProvenance {
  cachedInputTokensReported: boolean;
  cacheCreationInputTokens?: number;
}

/** Beside the usage record, which is recorded and compared by others. */
const provenances = new WeakMap<UsageMetadata, GenAiUsageProvenance>();

export function setGenAiUsageProvenance(
  usage: UsageMetadata,
  provenance: GenAiUsageProvenance,
): void {
  provenances.set(usage, provenance);
}

export function getGenAiUsageProvenance(
  usage: UsageMetadata | undefined,
): GenAiUsageProvenance | undefined {
  return usage && provenances.get(usage);
}

function quietly<T>(report: () => T): T | undefined {
  try {
    return report();
  } catch (error) {
    warn('GENAI_REPORTERS', 'A reporter failed:', error);
    return undefined;
  }
}
