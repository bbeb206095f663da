/** How adapters get the questions of the agent when they show them in a way of their own, such as cards. */
import type { AskedMember, SettlementReason } from './pendingPermissions.ts';
import type { PermissionDecision, PermissionPresentationDecision } from './permissionChoices.ts';
import type { UserQuestion } from './questionPrompt.ts';

/** The platform takes the question, or the rest of it, only when its member has written again. Then it is asked anew. */
export class QuestionHeldError extends Error {
  override readonly name = 'QuestionHeldError';
}

interface Presentation {
  sessionId: string;
  /** Where it is shown. Only this member may answer; the adapter has to make sure of that. */
  member: AskedMember;
  /** Called once, whoever has ended the question. Gives what takes the listener away again. */
  onSettled(listener: (reason: SettlementReason) => void): () => void;
}

/** The agent wants to do something. */
export interface PermissionPresentation extends Presentation {
  /** All that the member has to read. */
  text: string;
  decisions: readonly PermissionPresentationDecision[];
  /** Names the words that answer it, for a chat without buttons. */
  hint: string;
  /** False when another answer came first. */
  decide(decision: PermissionDecision): Promise<boolean>;
}

/** The agent wants to know something. */
export interface UserInputPresentation extends Presentation {
  questions: readonly UserQuestion[];
  /** By the key of each question. False when another answer came first. */
  submit(answers: Readonly<Record<string, string>>): Promise<boolean>;
  cancel(): Promise<boolean>;
}
