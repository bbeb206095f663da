import type { Content, FunctionCall, Part } from '../content/contentTypes.ts';

/** Every model request of the system goes through this interface, whatever the provider. */
export interface ContentGenerator {
  generateContent(
    request: GenerateContentRequest,
    userPromptId: string,
  ): Promise<GenerateContentResponse>;
  /** Fails either at the call or while the sequence is read. */
  generateContentStream(
    request: GenerateContentRequest,
    userPromptId: string,
  ): Promise<AsyncIterable<GenerateContentResponse>>;
  embedContent(request: EmbedContentRequest): Promise<EmbedContentResponse>;
}

export interface GenerateContentRequest {
  model: string;
  /** A bare string, part or list of parts counts as one turn of role `user`. */
  contents: ContentsUnion;
  config?: GenerateContentConfig;
}

export type ContentsUnion = Content[] | Content | Part | string | Array<Part | string>;

export interface GenerateContentConfig {
  systemInstruction?: SystemInstruction;
  tools?: ToolRecord[];
  abortSignal?: AbortSignal;
  thinkingConfig?: ThinkingConfig;
  temperature?: number;
  topP?: number;
  maxOutputTokens?: number;
  presencePenalty?: number;
  frequencyPenalty?: number;
  stopSequences?: string[];
  candidateCount?: number;
  responseMimeType?: string;
  responseJsonSchema?: unknown;
  responseSchema?: unknown;
  responseModalities?: string[];
  httpOptions?: { headers?: Record<string, string>; baseUrl?: string };
}

export type SystemInstruction = string | Part | Array<Part | string> | Content;

export interface ThinkingConfig {
  includeThoughts?: boolean;
  /** Tokens; 0 asks for no thinking. */
  thinkingBudget?: number;
  thinkingLevel?: 'LOW' | 'MEDIUM' | 'HIGH' | 'THINKING_LEVEL_UNSPECIFIED';
}

export interface ToolRecord {
  functionDeclarations?: FunctionDeclaration[];
}

export interface FunctionDeclaration {
  name: string;
  description?: string;
  parametersJsonSchema?: Record<string, unknown>;
}

export interface GenerateContentResponse {
  responseId?: string;
  createTime?: string;
  modelVersion?: string;
  promptFeedback?: { safetyRatings?: unknown[]; blockReason?: string };
  /** Only the first candidate is read. */
  candidates?: Candidate[];
  usageMetadata?: UsageMetadata;
  /** Set once the parts have been rewritten; then it counts in place of the calls in the parts. */
  functionCalls?: FunctionCall[];
  /** The last response of a stream that ended without any sign of its end. */
  isBrokenOff?: true;
}

export interface Candidate {
  content?: Content;
  index?: number;
  safetyRatings?: unknown[];
  /** Present on the candidate that ends the answer. */
  finishReason?: FinishReason;
}

export const FinishReason = {
  FINISH_REASON_UNSPECIFIED: 'FINISH_REASON_UNSPECIFIED',
  STOP: 'STOP',
  MAX_TOKENS: 'MAX_TOKENS',
  SAFETY: 'SAFETY',
  RECITATION: 'RECITATION',
  LANGUAGE: 'LANGUAGE',
  OTHER: 'OTHER',
  BLOCKLIST: 'BLOCKLIST',
  PROHIBITED_CONTENT: 'PROHIBITED_CONTENT',
  SPII: 'SPII',
  MALFORMED_FUNCTION_CALL: 'MALFORMED_FUNCTION_CALL',
  IMAGE_SAFETY: 'IMAGE_SAFETY',
  UNEXPECTED_TOOL_CALL: 'UNEXPECTED_TOOL_CALL',
} as const;
export type FinishReason = (typeof FinishReason)[keyof typeof FinishReason];

export interface UsageMetadata {
  promptTokenCount?: number;
  candidatesTokenCount?: number;
  totalTokenCount?: number;
  cachedContentTokenCount?: number;
  thoughtsTokenCount?: number;
}

export interface EmbedContentRequest {
  model: string;
  contents: string[];
}

export interface EmbedContentResponse {
  /** One entry per input text, in the same order. */
  embeddings: Array<{ values: number[] }>;
}
