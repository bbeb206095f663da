import type { Config } from '../config/config.ts';
import { parseAskUserQuestionParams } from '../engine/content/pendingQuestions.ts';
import {
  type AnsweredQuestion,
  parseAnswerQuestionIndex,
} from '../permissions/trustedUserAnswers.ts';
import { defineTool } from './base/defineTool.ts';
import { BaseToolInvocation } from './base/toolBase.ts';
import { ToolNames } from './base/toolNames.ts';
import {
  type AskUserQuestionConfirmationDetails,
  Kind,
  type PermissionDecision,
  type ToolConfirmationPayload,
  type ToolResult,
  type UserQuestion,
} from './base/toolTypes.ts';

export interface AskUserQuestionParams {
  questions: Array<Omit<UserQuestion, 'multiSelect'> & { multiSelect?: boolean }>;
}

type QuestionToolConfig = Pick<Config, 'getTrustedUserAnswers'>;

const DESCRIPTION = `Use this tool when you need to ask the user questions during execution. This allows you to:
1. Gather user preferences or requirements
2. Clarify ambiguous instructions
3. Get decisions on implementation choices as you work.
4. Offer choices to the user about what direction to take.

Usage notes:
- Users will always be able to select "Other" to provide custom text input
- Use multiSelect: true to allow multiple answers to be selected for a question
- If you recommend a specific option, make that the first option in the list and add "(Recommended)" at the end of the label

Plan mode note: In plan mode, use this tool to clarify requirements or choose between approaches BEFORE finalizing your plan. Do NOT use this tool to ask "Is this plan ready?" or "Should I proceed?" - use ${ToolNames.EXIT_PLAN_MODE} for plan approval.`;

const text = (description: string) => ({ type: 'string', minLength: 1, description });

const SCHEMA = {
  type: 'object',
  properties: {
    questions: {
      type: 'array',
      minItems: 1,
      maxItems: 4,
      description: 'The questions, one to four.',
      items: {
        type: 'object',
        properties: {
          question: text('The whole question, ending in a question mark.'),
          header: text('A title of one or two words.'),
          options: {
            type: 'array',
            minItems: 2,
            maxItems: 4,
            description: 'Two to four answers to choose from, without "Other".',
            items: {
              type: 'object',
              properties: {
                label: text('The answer in a few words.'),
                description: text('What it means or leads to.'),
              },
              required: ['label', 'description'],
            },
          },
          multiSelect: {
            type: 'boolean',
            description: 'The user may choose several options.',
          },
        },
        required: ['question', 'header', 'options'],
      },
    },
  },
  required: ['questions'],
};

export const AskUserQuestionTool = defineTool<AskUserQuestionParams, QuestionToolConfig>({
  name: ToolNames.ASK_USER_QUESTION,
  description: DESCRIPTION,
  kind: Kind.Think,
  schema: SCHEMA,
  isOutputMarkdown: false,
  validate(params) {
    return parseAskUserQuestionParams({ ...params })
      ? null
      : 'Give one to four questions with two to four options each, and leave no text empty.';
  },
  invoke: (params, config) => new AskUserQuestionInvocation(params, config),
});

/** The approval is the interaction: it brings the answers, and running the call only passes them on. */
class AskUserQuestionInvocation extends BaseToolInvocation<AskUserQuestionParams> {
  private readonly config: QuestionToolConfig;
  private callId: string | undefined;
  private answers: ReadonlyMap<number, string> = new Map();

  constructor(params: AskUserQuestionParams, config: QuestionToolConfig) {
    super(params);
    this.config = config;
  }

  setCallId(callId: string): void {
    this.callId = callId;
  }

  getDescription(): string {
    return this.params.questions.map(({ question }) => question).join(' ');
  }

  override async getDefaultPermission(): Promise<PermissionDecision> {
    return 'ask';
  }

  override requiresUserInteraction(): boolean {
    return true;
  }

  override async getConfirmationDetails(): Promise<AskUserQuestionConfirmationDetails> {
    return {
      type: 'ask_user_question',
      title: 'The agent has a question',
      questions: this.params.questions.map(question => ({ multiSelect: false, ...question })),
      onConfirm: async (_outcome, payload) => {
        this.answers = readAnswers(payload, this.params.questions.length);
      },
    };
  }

  async execute(): Promise<ToolResult> {
    const answered: AnsweredQuestion[] = [];
    const lines = this.params.questions.map(({ question }, index) => {
      const answer = this.answers.get(index);
      if (answer !== undefined) answered.push({ question, answer });
      return `${toOneLine(question)} ${answer === undefined ? 'not answered' : toOneLine(answer)}`;
    });
    if (this.callId && answered.length > 0) {
      this.config.getTrustedUserAnswers()?.record(this.callId, answered);
    }
    return { llmContent: lines.join('\n'), returnDisplay: lines.join('\n') };
  }
}

/** Several choices may come as a list. Keys that name no question are left out. */
function readAnswers(
  payload: ToolConfirmationPayload | undefined,
  questionCount: number,
): ReadonlyMap<number, string> {
  const answers = new Map<number, string>();
  for (const [key, value] of Object.entries(payload?.answers ?? {})) {
    const index = parseAnswerQuestionIndex(key, questionCount);
    const choices = (Array.isArray(value) ? value : [value]).filter(it => typeof it === 'string');
    const answer = choices.join(', ').trim();
    if (index !== undefined && answer) answers.set(index, answer);
  }
  return answers;
}

function toOneLine(value: string): string {
  return value.replace(/(?<!\s)\s*\n\s*/g, ' ').trim();
}
