import { cutText } from '../utils/text/formatters.ts';

export interface AnsweredQuestion {
  question: string;
  answer: string;
}

export type TrustedAnswerRecord = { answers: readonly AnsweredQuestion[] } | { omitted: true };

/**
 * What the user really answered, by the id of the call that asked. It came with the approval and not
 * out of the conversation, where a model could have written it.
 */
export class TrustedUserAnswers {
  private readonly records = new Map<string, TrustedAnswerRecord>();

  record(callId: string, answers: readonly AnsweredQuestion[]): void {
    const cut = answers.map(({ question, answer }) => ({
      question: cutText(question, MAX_QUESTION),
      answer,
    }));
    this.records.delete(callId);
    this.records.set(callId, measure(cut) > MAX_RECORD ? { omitted: true } : { answers: cut });
    while (this.records.size > MAX_CALLS || this.totalLength() > MAX_TOTAL) {
      const [oldest] = this.records.keys();
      this.records.delete(oldest!);
    }
  }

  get(callId: string): TrustedAnswerRecord | undefined {
    return this.records.get(callId);
  }

  /** Called whenever the history gets shorter: the calls may be gone from it. */
  clear(): void {
    this.records.clear();
  }

  private totalLength(): number {
    return [...this.records.values()]
      .map(record => ('answers' in record ? measure(record.answers) : 0))
      .reduce((sum, length) => sum + length, 0);
  }
}

const MAX_CALLS = 8;
const MAX_TOTAL = 32_000;
const MAX_RECORD = 8_000;
const MAX_QUESTION = 200;

function measure(answers: readonly AnsweredQuestion[]): number {
  return answers.reduce((sum, { question, answer }) => sum + question.length + answer.length, 0);
}

/** The place of a question, as a key of the answers names it; nothing for any other key. */
export function parseAnswerQuestionIndex(key: string, questionCount: number): number | undefined {
  const index = Number(key);
  const isPlace = Number.isSafeInteger(index) && index >= 0 && index < questionCount;
  return isPlace && String(index) === key ? index : undefined;
}
