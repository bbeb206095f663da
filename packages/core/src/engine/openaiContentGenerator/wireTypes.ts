/**
 * Chat completions as they go over the wire. The client library's own types know only the official
 * endpoint; these also hold what the many compatible ones send and expect.
 */

export interface WireRequest {
  [name: string]: unknown;
  model: string;
  messages: WireMessage[];
  tools?: WireTool[];
  stream?: boolean;
  stream_options?: { include_usage?: boolean };
  reasoning?: Record<string, unknown>;
}

export interface WireMessage {
  [name: string]: unknown;
  role: 'system' | 'user' | 'assistant' | 'tool';
  content?: string | WirePart[] | null;
  /** The thinking of that turn. */
  reasoning_content?: string;
  tool_calls?: WireToolCall[];
  tool_call_id?: string;
}

export type WirePart = WireTextPart | WireMediaPart;

export interface WireTextPart {
  type: 'text';
  text: string;
  cache_control?: { type: 'ephemeral' };
}

export type WireMediaPart =
  | { type: 'image_url'; image_url: { url: string } }
  | { type: 'input_audio'; input_audio: { data: string; format: string } }
  | { type: 'video_url'; video_url: { url: string } }
  | { type: 'file'; file: { filename: string; file_data: string } };

export const MEDIA_PART_TYPES: readonly string[] = [
  'image_url',
  'input_audio',
  'video_url',
  'file',
] satisfies Array<WireMediaPart['type']>;

export interface WireToolCall {
  id: string;
  type: 'function';
  function: { name: string; arguments: string };
}

export interface WireTool {
  type: 'function';
  function: { name: string; description?: string; parameters?: Record<string, unknown> };
  cache_control?: { type: 'ephemeral' };
}

/** What arrives. Every member may be missing or of another kind than promised. */
export interface WireCompletion {
  id?: string;
  created?: number;
  model?: string;
  choices?: WireChoice[] | null;
  usage?: WireUsage | null;
}

export interface WireChoice {
  index?: number;
  /** A whole answer has a message, a piece of a stream a delta. */
  message?: WireAnswer | null;
  delta?: WireAnswer | null;
  finish_reason?: string | null;
}

export interface WireAnswer {
  content?: string | Array<{ type?: string; text?: string }> | null;
  refusal?: string | null;
  reasoning_content?: string | null;
  reasoning?: string | null;
  tool_calls?: WireCallFragment[] | null;
}

export interface WireCallFragment {
  index?: number;
  id?: string | null;
  function?: { name?: string | null; arguments?: string | object | null } | null;
}

export interface WireUsage {
  prompt_tokens?: number;
  completion_tokens?: number;
  total_tokens?: number;
  prompt_tokens_details?: { cached_tokens?: number } | null;
  prompt_cache_hit_tokens?: number;
  cached_tokens?: number;
  completion_tokens_details?: { reasoning_tokens?: number } | null;
}
