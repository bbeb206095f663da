// Sessions without a project have no other program that would notice a malformed answer, so these are
// looked at before they are passed on.
import type { ServeErrorKind } from '@tarn-code/acp-bridge/errors/errorKinds';
import { AnswerChecks } from './answerChecks.ts';
import type { DaemonRecord } from './readAnswer.ts';
import type { DaemonSession, DaemonSessionSummary, RestoredDaemonSession } from './sessions.ts';

export interface StandaloneFolder {
  state: 'ready' | 'recreated';
  warnings?: string[];
}

export interface StandaloneSession extends DaemonSession {
  modelApplied?: boolean;
  /** Where the agent puts what it makes for the user. */
  projectlessOutputDirectory: string;
  workingDirectory: StandaloneFolder;
}

/** The daemon is making the session. */
export interface StandalonePlaceholder {
  sessionId: string;
  state: 'creating';
}

export interface StandaloneSessionPage {
  sessions: DaemonSessionSummary[];
  nextCursor?: string;
  liveMergeFailed?: boolean;
  truncated?: boolean;
}

export interface StandaloneBatchResult {
  errors: { sessionId: string; code: string; message: string }[];
  [listOfIds: string]: unknown;
}

export interface StandaloneDirectoryResult {
  sessionId: string;
  projectlessOutputDirectory: string;
  workingDirectory: StandaloneFolder;
}

export function parseStandaloneSession(
  answer: unknown,
  label: string,
  expectedId?: string,
): StandaloneSession {
  const checks = new AnswerChecks(answer, label)
    .requireSessionId(expectedId)
    .requireText('workspaceCwd')
    .requireBoolean('attached')
    .allowBoolean('modelApplied');
  validateStandaloneFields(checks, label);
  return answer as StandaloneSession;
}

export function parseRestoredStandaloneSession(
  answer: unknown,
  label: string,
  expectedId?: string,
): StandaloneSession & RestoredDaemonSession {
  return parseStandaloneSession(answer, label, expectedId);
}

export function parseStandaloneSummary(
  answer: unknown,
  label: string,
  expectedId?: string,
): DaemonSessionSummary {
  const checks = new AnswerChecks(answer, label)
    .requireSessionId(expectedId)
    .requireText('workspaceCwd');
  validateSource(checks, label);
  return answer as DaemonSessionSummary;
}

export function parseStandaloneLookup(
  answer: unknown,
  label: string,
  expectedId?: string,
): StandalonePlaceholder | DaemonSessionSummary {
  const checks = new AnswerChecks(answer, label);
  if (checks.fields['state'] !== 'creating') {
    return parseStandaloneSummary(answer, label, expectedId);
  }
  const { sessionId } = checks.requireSessionId(expectedId).fields;
  return { sessionId: String(sessionId), state: 'creating' };
}

export function parseStandaloneListPage(answer: unknown, label: string): StandaloneSessionPage {
  const checks = new AnswerChecks(answer, label);
  const sessions = checks.list('sessions');
  checks.allowText('nextCursor').allowBoolean('liveMergeFailed', 'truncated');
  for (const session of sessions) parseStandaloneSummary(session, label);
  return answer as StandaloneSessionPage;
}

export function parseStandaloneDirectoryResult(
  answer: unknown,
  label: string,
  expectedId?: string,
): StandaloneDirectoryResult {
  const checks = new AnswerChecks(answer, label)
    .requireSessionId(expectedId)
    .requireText('projectlessOutputDirectory');
  validateWorkingDirectory(checks.fields['workingDirectory'], label);
  return answer as StandaloneDirectoryResult;
}

export function parseStandaloneMetadataResult(
  answer: unknown,
  label: string,
  expectedId?: string,
): { sessionId: string; displayName: string } {
  new AnswerChecks(answer, label).requireSessionId(expectedId).requireText('displayName');
  return answer as { sessionId: string; displayName: string };
}

export function parseStandaloneSessionOptions(answer: unknown, label: string): DaemonRecord {
  const checks = new AnswerChecks(answer, label).requireBoolean('initialized');
  checks.list('providers');
  checks.allowText('approvalMode');
  if (checks.fields['errors'] !== undefined) {
    for (const cell of checks.list('errors')) validateStatusCell(cell, label);
  }
  return checks.fields;
}

/** `lists` are those of ids that the action answers with. */
export function validateBatch(
  answer: unknown,
  label: string,
  lists: readonly string[],
): StandaloneBatchResult {
  const checks = new AnswerChecks(answer, label).requireTexts(...lists);
  for (const error of checks.list('errors')) {
    new AnswerChecks(error, label, 'batch error').requireText('sessionId', 'code', 'message');
  }
  return answer as StandaloneBatchResult;
}

function validateStandaloneFields(checks: AnswerChecks, label: string): void {
  validateSource(checks, label);
  checks.requireText('projectlessOutputDirectory');
  validateWorkingDirectory(checks.fields['workingDirectory'], label);
}

function validateSource(checks: AnswerChecks, label: string): void {
  const { sourceType, context } = checks.fields;
  checks.check(sourceType === 'standalone', 'expected standalone sourceType');
  const { kind } = new AnswerChecks(context, label, 'context').fields;
  checks.check(kind === 'standalone', 'expected standalone context');
}

function validateWorkingDirectory(value: unknown, label: string): void {
  const checks = new AnswerChecks(value, label, 'workingDirectory');
  const { state } = checks.fields;
  checks
    .check(state === 'ready' || state === 'recreated', 'invalid workingDirectory.state')
    .allowTexts('warnings');
}

function validateStatusCell(value: unknown, label: string): void {
  const checks = new AnswerChecks(value, label, 'status cell').requireText('kind');
  const { status, errorKind } = checks.fields;
  checks
    .check(CELL_STATUSES.has(status), 'invalid status')
    .allowText('error', 'hint')
    .check(errorKind === undefined || ERROR_KINDS.has(errorKind), 'invalid errorKind');
}

// A record, so that the compiler misses none.
const KNOWN_ERROR_KINDS: Readonly<Record<ServeErrorKind, true>> = {
  restore_timeout: true,
  init_timeout: true,
  protocol_error: true,
  missing_binary: true,
  parse_error: true,
  missing_file: true,
  auth_env_error: true,
};
const ERROR_KINDS: ReadonlySet<unknown> = new Set(Object.keys(KNOWN_ERROR_KINDS));

const CELL_STATUSES: ReadonlySet<unknown> = new Set([
  'ok',
  'warning',
  'error',
  'disabled',
  'not_started',
  'unknown',
]);
