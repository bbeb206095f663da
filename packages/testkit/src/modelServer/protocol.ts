import type { FinishedAnswer } from './answer.ts';
import type { AnswerPiece, ModelRequest, ProviderError } from './scriptTypes.ts';

/** One way of speaking to a model over HTTP. A new one is a file of its own and a row in `protocols.ts`. */
export interface Protocol {
  owns(request: ModelRequest): boolean;
  /** Whether the script answers it. All others go to `answerWithoutModel`. */
  asksModel(request: ModelRequest): boolean;
  /** Model lists, embeddings and the like; nothing for an unknown address. */
  answerWithoutModel(request: ModelRequest, models: string[]): object | undefined;

  readSystem(request: ModelRequest): string;
  readLastMessage(request: ModelRequest): string;
  wantsStream(request: ModelRequest): boolean;
  offersTools(request: ModelRequest): boolean;

  /** Whether the request has a key, and the right one if the script names one. */
  checkKey(request: ModelRequest, apiKey: string | undefined): Refusal | undefined;
  /** What a real provider would refuse to answer. */
  check(request: ModelRequest): Refusal | undefined;
  errorBody(error: ProviderError, status: number): object;

  writeStream(answer: FinishedAnswer, request: ModelRequest): StreamWriter;
  writeWhole(answer: FinishedAnswer, request: ModelRequest): object;
}

/** Gives the text of the events, one call after the other. */
export interface StreamWriter {
  begin(): string;
  piece(piece: ContentPiece): string;
  end(): string;
  error(error: ProviderError): string;
}

export type ContentPiece = Extract<
  AnswerPiece,
  { text: string } | { thought: string; isHidden?: boolean } | { toolCall: object }
>;

export interface Refusal {
  status: number;
  error: ProviderError & { param?: string | null };
}
