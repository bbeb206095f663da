/**
 * The conversation format shared by engine, scheduler, transcript and all providers.
 * In practice a part carries one kind of payload; no reader relies on that.
 */

export interface Content {
  /** `user` holds everything that is not the model's: prompts, tool results, reminders. */
  role: 'user' | 'model';
  parts?: Part[];
}

export interface Part {
  text?: string;
  /** Marks reasoning text, which is never shown as an answer. */
  thought?: boolean;
  /** Opaque; the provider expects it back byte for byte. */
  thoughtSignature?: string;
  /** A thought that only its provider can read, which expects it back in its place. */
  hiddenThought?: string;
  functionCall?: FunctionCall;
  functionResponse?: FunctionResponse;
  inlineData?: InlineData;
  fileData?: FileData;
  videoMetadata?: Record<string, unknown>;
  executableCode?: Record<string, unknown>;
  codeExecutionResult?: Record<string, unknown>;
}

export interface FunctionCall {
  id?: string;
  name?: string;
  args?: Record<string, unknown>;
  /** Set when the model's arguments did not parse. Such a call is answered with this error, never run. */
  argsError?: ArgsError;
  /** The output limit ended the answer that holds this call. */
  wasOutputTruncated?: boolean;
}

export interface ArgsError {
  reason: string;
  /** The first characters of the text that did not parse. */
  text: string;
}

export interface FunctionResponse {
  id?: string;
  name: string;
  /** `output` holds the text of a success, `error` the message of a failure. */
  response: Record<string, unknown>;
  /** Media or text that the tool returned beside its response. */
  parts?: Part[];
}

export interface InlineData {
  mimeType: string;
  /** Base64, possibly behind a `data:` URL prefix. */
  data: string;
  displayName?: string;
}

export interface FileData {
  mimeType?: string;
  fileUri: string;
  displayName?: string;
}

/** What a caller may pass as a prompt. */
export type PartUnion = string | Part | Array<string | Part>;
