/** The part of the Anthropic messages protocol that we send and read. */
import type { JsonSchema } from '../../utils/json/schemaCoercion.ts';

export interface AnthropicMessage {
  role: 'user' | 'assistant';
  content: string | AnthropicBlock[];
}

export type AnthropicBlock =
  | TextBlock
  | ThinkingBlock
  | RedactedThinkingBlock
  | ToolUseBlock
  | ToolResultBlock
  | AnthropicMediaBlock;

/** Everything before the mark is kept by the provider, so that an equal beginning costs less. */
interface Cacheable {
  cache_control?: CacheControl;
}

export interface CacheControl {
  type: 'ephemeral';
  /** "global" shares the beginning between sessions. */
  scope?: 'global';
}

export interface TextBlock extends Cacheable {
  type: 'text';
  text: string;
}

export interface ThinkingBlock {
  type: 'thinking';
  thinking?: string;
  signature?: string;
}

export interface RedactedThinkingBlock {
  type: 'redacted_thinking';
  data: string;
}

export interface ToolUseBlock extends Cacheable {
  type: 'tool_use';
  id: string;
  name: string;
  input: Record<string, unknown>;
}

export interface ToolResultBlock extends Cacheable {
  type: 'tool_result';
  tool_use_id: string;
  content: string | Array<TextBlock | AnthropicMediaBlock>;
  is_error?: true;
}

export interface AnthropicMediaBlock extends Cacheable {
  type: 'image' | 'document';
  source: { type: 'base64'; media_type: string; data: string } | { type: 'url'; url: string };
}

export interface AnthropicTool extends Cacheable {
  name: string;
  description?: string;
  input_schema: JsonSchema;
}

/** Settings may add fields of their own. */
export interface AnthropicRequest {
  model: string;
  max_tokens: number;
  messages: AnthropicMessage[];
  system?: TextBlock[];
  tools?: AnthropicTool[];
  stream?: true;
  [field: string]: unknown;
}

export interface AnthropicUsage {
  input_tokens?: number | null;
  output_tokens?: number | null;
  cache_read_input_tokens?: number | null;
  cache_creation_input_tokens?: number | null;
}

/** An answer as it comes in, whole or the head of a stream. Nothing in it is certain. */
export interface AnthropicAnswer {
  id?: string;
  model?: string;
  content?: AnthropicAnswerBlock[];
  stop_reason?: string | null;
  usage?: AnthropicUsage;
}

export interface AnthropicAnswerBlock {
  type?: string;
  text?: string;
  thinking?: string;
  signature?: string;
  data?: string;
  id?: string;
  name?: string;
  input?: unknown;
}
