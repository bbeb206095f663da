import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';

export interface PermissionAnswerMetadata {
  /** To questions that the agent has asked in words. */
  answers?: Record<string, unknown>;
  /** How the client expected the work to go on when it approved a plan. */
  expectedPlanExecutionMode?: string;
  /** Why the user has refused, for the model. */
  message?: string;
}

/** What reaches the agent beside the option that was chosen. */
export function extractPermissionResponseMetadata(
  response: unknown,
): PermissionAnswerMetadata | undefined {
  const answers = readMember(response, 'answers');
  const expectedPlanExecutionMode = readText(response, 'expectedPlanExecutionMode');
  const message = readText(response, 'message')?.trim();
  const metadata: PermissionAnswerMetadata = {
    ...(message && { message }),
    ...(isRecord(answers) && Object.values(answers).every(isText) && { answers }),
    ...(expectedPlanExecutionMode !== undefined && { expectedPlanExecutionMode }),
  };
  return Object.keys(metadata).length > 0 ? metadata : undefined;
}

const isText = (value: unknown) => typeof value === 'string';
