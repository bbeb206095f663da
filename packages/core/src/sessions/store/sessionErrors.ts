export type StorageEntryProblem = 'non_regular' | 'foreign_project' | 'ambiguous_project';

/** What lies in the place of a transcript can't be taken for one of this project. */
export class SessionStorageEntryError extends Error {
  override name = 'SessionStorageEntryError';
  readonly sessionId: string;
  readonly reason: StorageEntryProblem;

  constructor(sessionId: string, reason: StorageEntryProblem) {
    super(describeProblem(sessionId, reason));
    this.sessionId = sessionId;
    this.reason = reason;
  }
}

function describeProblem(sessionId: string, reason: StorageEntryProblem): string {
  switch (reason) {
    case 'non_regular':
      return `Session storage entry for "${sessionId}" is not a regular file.`;
    case 'foreign_project':
      return `Session "${sessionId}" belongs to a different workspace.`;
    case 'ambiguous_project':
      return `Session "${sessionId}" does not have unambiguous workspace ownership.`;
  }
}

export interface CaseConflict {
  /** The one spelling that was found, when it is stored as active and as archived. */
  candidateSessionId?: string;
  reason?: 'case_conflict' | 'unreadable_transcript';
}

/** An id can't be used because of what is stored under it, or under another spelling of it. */
export class SessionIdCaseConflictError extends Error {
  override name = 'SessionIdCaseConflictError';
  readonly sessionId: string;
  readonly candidateSessionId: string | undefined;
  readonly reason: NonNullable<CaseConflict['reason']>;

  constructor(
    sessionId: string,
    { candidateSessionId, reason = 'case_conflict' }: CaseConflict = {},
  ) {
    super(describeConflict(sessionId, candidateSessionId, reason));
    this.sessionId = sessionId;
    this.candidateSessionId = candidateSessionId;
    this.reason = reason;
  }
}

function describeConflict(
  sessionId: string,
  candidate: string | undefined,
  reason: CaseConflict['reason'],
): string {
  if (reason === 'unreadable_transcript') {
    return `Session "${candidate ?? sessionId}" is persisted but its transcript head is unreadable.`;
  }
  return candidate === undefined
    ? `Multiple persisted sessions match "${sessionId}" by case.`
    : `Session "${candidate}" is persisted in both active and archived states.`;
}
