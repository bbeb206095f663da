/** Turns the streamed answer of a model into what front ends show and run. */
import type { ToolCallRequestInfo } from '../../tools/base/toolTypes.ts';
import {
  dedupeToolCallsById,
  getProviderToolCallId,
  getToolCallFingerprint,
} from '../chat/toolCallIds.ts';
import { getFunctionCalls } from '../content/content.ts';
import type { FunctionCall } from '../content/contentTypes.ts';
import {
  FinishReason,
  type GenerateContentResponse,
  type UsageMetadata,
} from '../contentGenerator/contentGenerator.ts';
import type { ThoughtSummary } from './turnEvents.ts';
import type { TurnOptions } from './turnOptions.ts';

export type AnswerPiece =
  { type: 'content'; value: string } | { type: 'thought'; value: ThoughtSummary };

export class AnswerReader {
  calls: ToolCallRequestInfo[] = [];
  usage: UsageMetadata | undefined;
  /** The model had more to say than it may say in one go. */
  isCut = false;
  /** Thoughts that are complete, so that they can be compared. */
  finishedThoughts: ThoughtSummary[] = [];
  private thought = '';
  private isThoughtShown = false;
  private readonly options: TurnOptions;
  private readonly findAnsweredCalls: () => ReadonlyMap<string, string>;

  /**
   * `findAnsweredCalls` gives the fingerprints of earlier calls by their ids. It is asked when calls
   * arrive: results that go out with this very request count too.
   */
  constructor(options: TurnOptions, findAnsweredCalls: () => ReadonlyMap<string, string>) {
    this.options = options;
    this.findAnsweredCalls = findAnsweredCalls;
  }

  read(response: GenerateContentResponse): AnswerPiece[] {
    this.usage = response.usageMetadata ?? this.usage;
    const { content, finishReason } = response.candidates?.[0] ?? {};
    if (finishReason) this.isCut = finishReason === FinishReason.MAX_TOKENS;
    const parts = content?.parts ?? [];
    const pieces = parts.flatMap((part): AnswerPiece[] => {
      if (part.thought) return this.readThought(part.text ?? '');
      if (!part.text) return [];
      return [...this.endThought(), { type: 'content', value: part.text }];
    });
    const calls = dedupeToolCallsById(getFunctionCalls(response) ?? []);
    if (calls.length === 0) return pieces;
    const answered = this.findAnsweredCalls();
    this.calls.push(...calls.map(call => this.toRequest(call, response.responseId, answered)));
    return [...pieces, ...this.endThought()];
  }

  endThought(): AnswerPiece[] {
    if (!this.thought) return [];
    const pieces = this.isThoughtShown ? [] : this.showThought(true);
    this.finishedThoughts.push(summarizeThought(this.thought));
    this.thought = '';
    this.isThoughtShown = false;
    return pieces;
  }

  /** What came so far has been thrown away. */
  restart(): void {
    this.calls = [];
    this.finishedThoughts = [];
    this.thought = '';
    this.isThoughtShown = false;
  }

  private readThought(text: string): AnswerPiece[] {
    this.thought += text;
    // Not cut out of the whole, which would take longer with each piece.
    if (this.isThoughtShown) {
      return text ? [{ type: 'thought', value: { subject: '', description: text } }] : [];
    }
    return this.showThought(false);
  }

  /** The subject comes first and whole; the rest follows piece by piece. */
  private showThought(isEnd: boolean): AnswerPiece[] {
    const mayStartWithSubject = /^\s*(?:\*?$|\*\*(?!.*?\*\*))/s.test(this.thought);
    if (mayStartWithSubject && !isEnd && this.thought.length < MAX_SUBJECT) return [];
    this.isThoughtShown = true;
    return [{ type: 'thought', value: summarizeThought(this.thought) }];
  }

  private toRequest(
    call: FunctionCall,
    responseId: string | undefined,
    answered: ReadonlyMap<string, string>,
  ): ToolCallRequestInfo {
    const { promptId, goalContext } = this.options;
    const providerId = getProviderToolCallId(call) ?? call.id;
    const isReplay =
      providerId !== undefined && answered.get(providerId) === getToolCallFingerprint(call);
    return {
      callId: call.id ?? '',
      ...(providerId !== call.id && { providerCallId: providerId }),
      name: call.name ?? '',
      args: call.args ?? {},
      isClientInitiated: false,
      prompt_id: promptId,
      ...(responseId && { response_id: responseId }),
      ...(call.wasOutputTruncated && { wasOutputTruncated: true }),
      ...(call.argsError && { argsError: call.argsError }),
      ...(isReplay && { isReplay }),
      ...(goalContext && { goalContext }),
    };
  }
}

/** The subject is the first bold text. */
export function summarizeThought(text: string): ThoughtSummary {
  const match = /\*\*(.+?)\*\*/s.exec(text);
  if (!match) return { subject: '', description: text };
  const [bold, subject = ''] = match;
  const rest = text.slice(0, match.index) + text.slice(match.index + bold.length);
  return { subject: subject.trim(), description: rest.trimStart() };
}

const MAX_SUBJECT = 200;
