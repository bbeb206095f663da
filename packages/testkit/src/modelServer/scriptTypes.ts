/**
 * What the model server plays. Everything but function predicates can be written as JSON too.
 *
 * Steps without `when` are the main script: one after the other, one for each request. A step with
 * `when` answers the first request that fits, whatever the main script is at.
 */
export interface ModelScript {
  steps: ModelStep[];
  /** What `/models` lists; the first one is in the environment variables. */
  models?: string[];
  /** The only key that is accepted. Without it any key will do, but there must be one. */
  apiKey?: string;
  /** False: also answers requests that real providers refuse. */
  strict?: boolean;
}

export type ModelStep = AnswerStep | ResponseStep;

interface StepConditions {
  when?: RequestMatcher | ((request: ModelRequest) => boolean);
  /** How many requests this step answers: 1 unless it says otherwise. */
  times?: number | 'always';
  /** Nothing is sent, not even headers, before `release(hold)` is called. */
  hold?: string;
  /** A slow first byte. */
  delayMs?: number;
}

/** Speaks as the model: thoughts first, then text, then tool calls, then `pieces`. */
export interface AnswerStep extends StepConditions {
  /** A list is sent piece by piece. */
  text?: string | string[];
  thoughts?: string | string[];
  toolCalls?: ScriptedToolCall[];
  /** For streams in which order and form of each piece matter. */
  pieces?: AnswerPiece[];
  /** "stop", "tool_calls", "length" or any other text. Null: the answer ends without one. */
  finishReason?: string | null;
  /** False: the answer reports none. Left out: figures that grow with the texts. */
  usage?: ScriptedUsage | false;
  /** Usage beside the finish reason, whether asked for or not; else in a last chunk of its own. */
  usageWithFinish?: boolean;
  /** Cuts the stream into this many bytes at a time, through the middle of characters too. */
  splitBytes?: number;
  /** How the answer breaks off after its last piece. Without any piece not even headers are sent. */
  ending?: AnswerEnding;
}

/**
 * - "close", "reset": the connection is closed, or reset, in mid-answer
 * - "silence": it stays open and nothing more comes
 * - "endless": the last piece comes again and again, as fast as the client reads, until it leaves
 * - "unfinished": the response ends, but without finish reason, usage and end mark
 * - an error: an error object inside the stream, status 200
 */
export type AnswerEnding =
  'close' | 'reset' | 'silence' | 'endless' | 'unfinished' | { error: ProviderError };

/**
 * Answers with exactly this: a refusal, an HTML page, anything that is not the model speaking. With a
 * `path` in `when` it can also stand in for a model list or embeddings.
 */
export interface ResponseStep extends StepConditions {
  status: number;
  headers?: Record<string, string>;
  /** A text is sent as it is. Left out: the protocol's error object with `error`. */
  body?: string | object;
  /** Sends the body again and again until the client leaves. */
  isEndless?: boolean;
  error?: ProviderError;
}

export interface ProviderError {
  message: string;
  type?: string;
  code?: string | number;
}

export interface ScriptedToolCall {
  name: string;
  /** A text is sent as it is, also when it is broken; a list gives the fragments one by one. */
  arguments?: object | string | string[];
  /** Cuts the arguments into fragments of this many characters. */
  fragmentLength?: number;
  /** Null: the call comes without an id. Left out: a new one. */
  id?: string | null;
  /** Left out: its place among the calls of this answer. */
  index?: number;
  /** Sends id and name with every fragment, as some gateways do. */
  repeatHead?: boolean;
}

export type AnswerPiece =
  | { text: string }
  /** A hidden one is sent encrypted, by the only protocol that knows such. */
  | { thought: string; isHidden?: boolean }
  | { toolCall: ToolCallFragment }
  /** A comment line, which some gateways send while the model thinks. */
  | { comment: string }
  /** The stream rests until `release(hold)` is called. */
  | { hold: string }
  | { waitMs: number };

export interface ToolCallFragment {
  index?: number;
  id?: string;
  name?: string;
  arguments?: string;
}

export interface ScriptedUsage {
  input: number;
  output: number;
  cached?: number;
  thoughts?: number;
}

/** All members that are given must fit. Texts fit when they are contained; `/like this/i` is a pattern. */
export interface RequestMatcher {
  model?: string;
  path?: string;
  system?: string;
  lastMessage?: string;
  /** Anywhere in the body, as it was sent. */
  body?: string;
  /** Whether tools are offered. */
  tools?: boolean;
  stream?: boolean;
}

export interface ModelRequest {
  method: string;
  path: string;
  headers: Record<string, string | string[] | undefined>;
  body: RequestBody;
  bodyText: string;
  /** Milliseconds since 1970, when the whole request had arrived. */
  time: number;
  /** The system instruction as one text. */
  system: string;
  /** The texts of the last message, tool results included. */
  lastMessage: string;
  /** What the server refused it with. */
  refusal?: string;
  /** When the answer had been sent whole, or as far as the script wanted. */
  answeredAt?: number;
  /** When the client closed the connection before it had the whole answer. */
  closedEarlyAt?: number;
}

/** The members that tests and checks look at; a request may hold any others. */
export interface RequestBody {
  [name: string]: unknown;
  model?: string;
  stream?: boolean;
  messages?: WireMessage[];
  tools?: WireTool[];
}

export interface WireMessage {
  [name: string]: unknown;
  role: string;
  content?: string | WirePart[] | null;
  reasoning_content?: string;
  tool_calls?: WireToolCall[];
  tool_call_id?: string;
}

export interface WirePart {
  [name: string]: unknown;
  type: string;
  text?: string;
}

export interface WireToolCall {
  id: string;
  type: string;
  function: { name: string; arguments: string };
}

export interface WireTool {
  [name: string]: unknown;
  name?: string;
  function?: { name: string; description?: string; parameters?: object };
}
