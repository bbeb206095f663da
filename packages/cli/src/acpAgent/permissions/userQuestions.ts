/*
 * Puts the agent's questions to the user and turns the reply into an `Answer` that `CallApprovals`
 * hands to the waiting call. A client with forms gets an elicitation, any other a permission
 * request with a yes and a no; both go through the same queue. Given answers travel as the payload
 * of `ProceedOnce`, and whatever else comes back ends in `Cancel`. Whether that `Cancel` has a
 * payload matters: without one, `CallApprovals` skips the later calls of the same model answer.
 */
import type {
  CreateElicitationResponse,
  ElicitationPropertySchema,
} from '@agentclientprotocol/sdk';
import {
  type AskUserQuestionConfirmationDetails,
  ToolConfirmationOutcome,
  type UserQuestion,
} from '@tarn-code/core/tools/base/toolTypes';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { AcpClient } from '../acpClient.ts';
import type { Answer } from './callApprovals.ts';
import type { PermissionQueue } from './permissionRequests.ts';

interface QuestionHost {
  client: AcpClient;
  queue: PermissionQueue;
  /** Who asks, and for whom. */
  origin: { sessionId: string; _meta?: Record<string, unknown> };
  toolCall: { toolCallId: string; _meta: object };
}

/** Questions of the agent want answers, not a yes. Clients that know forms show one. */
export function askQuestions(
  { questions }: AskUserQuestionConfirmationDetails,
  host: QuestionHost,
  signal: AbortSignal,
): Promise<Answer> {
  // Neither way catches a failure of the queue: `CallApprovals` does, and cancels the call as
  // unanswered unless the signal was aborted.
  return host.client.capabilities.elicitation?.form
    ? askByForm(questions, host, signal)
    : askByPermission(host, signal);
}

async function askByForm(
  questions: readonly UserQuestion[],
  { queue, origin, toolCall }: QuestionHost,
  signal: AbortSignal,
): Promise<Answer> {
  // Fields are named by position, so two questions with the same header stay apart: they become
  // "0" and "1", both required, and the answers come back under these keys.
  const response = await queue.ask<CreateElicitationResponse>(
    'elicitation/create',
    {
      sessionId: origin.sessionId,
      toolCallId: toolCall.toolCallId,
      mode: 'form',
      message: questions.map(({ question }) => question).join('\n'),
      requestedSchema: {
        type: 'object',
        properties: Object.fromEntries(
          questions.map((question, index) => [String(index), toField(question)]),
        ),
        required: questions.map((_, index) => String(index)),
      },
    },
    signal,
  );
  const content = readMember(response, 'content');
  // A form that was declined or closed, or accepted without an object as content, counts as a
  // plain no.
  if (readMember(response, 'action') !== 'accept' || !isRecord(content)) return CANCELLED;
  return accept(content);
}

function toField({
  question,
  header,
  options,
  multiSelect,
}: UserQuestion): ElicitationPropertySchema {
  // The label is also the value, so the answer holds the words of the choice and needs no lookup
  // afterwards.
  const choices = options.map(({ label, description }) => ({
    const: label,
    title: label,
    description,
  }));
  const texts = { title: header, description: question };
  return multiSelect
    ? { type: 'array', ...texts, items: { anyOf: choices } }
    : { type: 'string', ...texts, oneOf: choices };
}

/** Daemons and channels know the questions by their kind, and send the answers beside their yes. */
async function askByPermission(
  { queue, origin, toolCall }: QuestionHost,
  signal: AbortSignal,
): Promise<Answer> {
  const response = await queue.requestPermission(
    {
      ...origin,
      toolCall: {
        ...toolCall,
        _meta: { ...toolCall._meta, tarnInteractionKind: 'user_question' },
      },
      options: [
        { optionId: ToolConfirmationOutcome.ProceedOnce, name: 'Allow', kind: 'allow_once' },
        { optionId: ToolConfirmationOutcome.Cancel, name: 'Reject', kind: 'reject_once' },
      ],
    },
    signal,
  );
  // `requestPermission` has already made sure that `outcome` is an object. Any option but
  // `ProceedOnce`, or none, means no.
  if (readText(response.outcome, 'optionId') !== ToolConfirmationOutcome.ProceedOnce) {
    // Nobody may be there who could answer, and the work goes on.
    const cancelMessage = readText(response, 'message');
    // With a message the refusal has a payload, so the calls that follow are still asked about.
    return cancelMessage ? { ...CANCELLED, payload: { cancelMessage } } : CANCELLED;
  }
  // A yes alone is not enough: without answers, beside the outcome or in `_meta`, the model is
  // told to ask in plain text.
  const answers = readMember(response, 'answers') ?? readMember(response._meta, 'answers');
  if (isRecord(answers)) return accept(answers);
  return {
    outcome: ToolConfirmationOutcome.Cancel,
    payload: {
      cancelMessage: "The user's program can't answer such questions. Ask in plain text instead.",
      isUnanswered: true,
    },
  };
}

/**
 * The keys and values go on as the client sent them; nothing here compares them with the
 * questions.
 */
function accept(answers: Record<string, unknown>): Answer {
  return { outcome: ToolConfirmationOutcome.ProceedOnce, payload: { answers } };
}

const CANCELLED: Answer = { outcome: ToolConfirmationOutcome.Cancel };
