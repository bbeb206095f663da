/**
 * A review may go on in another session than the one that began it. What its reviewers did stands in the
 * records of each session, so the review remembers which sessions have worked on it, and when.
 */
import { lstatSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { promptRecordDir } from '../lib/reviewPaths.ts';
import { writeStepFile } from '../lib/stepFiles.ts';

interface RunEntry {
  atMs: number;
  /** The capture to which the entry belongs. */
  planMtimeMs: number;
}

interface SessionEntry extends RunEntry {
  sessionId: string;
}

interface ResumeMarker {
  resumes: SessionEntry[];
  restarts: Array<RunEntry & { reason: string }>;
}

export interface PriorSession {
  sessionId: string;
  atMs: number;
  /** When the next session took over. */
  endsAtMs?: number;
}

type Occupant =
  | { kind: 'absent' | 'refused' }
  | { kind: 'ok'; text: string }
  /** Something else stands in the place of the ledger. */
  | { kind: 'plant'; shape: 'directory' | 'special' | 'oversize' };

export function ledgerOccupant(path: string): Occupant {
  const stats = lstatSync(path, { throwIfNoEntry: false });
  if (!stats) return { kind: 'absent' };
  if (stats.isDirectory()) return { kind: 'plant', shape: 'directory' };
  if (!stats.isFile()) return { kind: 'plant', shape: 'special' };
  if (stats.size > MAX_LEDGER_BYTES) return { kind: 'plant', shape: 'oversize' };
  try {
    return { kind: 'ok', text: readRegularText(path, MAX_LEDGER_BYTES) };
  } catch {
    return { kind: 'refused' };
  }
}

/** Never fails: without the ledger a review works as well, but can't be resumed as cheaply. */
export function appendRunSession(
  planPath: string,
  env: NodeJS.ProcessEnv = process.env,
  now: number = Date.now(),
): void {
  try {
    const path = runSessionsPath(planPath);
    const [sessionId, epoch] = [readSessionId(env), runEpoch(planPath)];
    const occupant = ledgerOccupant(path);
    if (!sessionId || epoch === undefined || occupant.kind === 'refused') return;
    const entries = parseSessions(occupant, epoch);
    if (entries.some(entry => isSameSession(entry.sessionId, sessionId))) return;
    healPlant(path, occupant);
    entries.push({ sessionId, atMs: now, planMtimeMs: epoch });
    writeStepFile(path, JSON.stringify(entries));
  } catch {
    // See above.
  }
}

/** The user has asked for the review to go on in this session. */
export function recordResume(
  planPath: string,
  env: NodeJS.ProcessEnv = process.env,
  now: number = Date.now(),
): void {
  const sessionId = readSessionId(env);
  if (!sessionId) return;
  changeMarker(planPath, (marker, planMtimeMs) => {
    if (marker.resumes.some(entry => isSameSession(entry.sessionId, sessionId))) return false;
    marker.resumes.push({ sessionId, atMs: now, planMtimeMs });
    return true;
  });
}

/** Why a review that was to go on had to begin anew. */
export function recordRestart(planPath: string, reason: string, now: number = Date.now()): void {
  changeMarker(planPath, (marker, planMtimeMs) => {
    if (marker.restarts.some(entry => entry.reason === reason)) return false;
    marker.restarts.push({ atMs: now, reason, planMtimeMs });
    return true;
  });
}

function changeMarker(
  planPath: string,
  change: (marker: ResumeMarker, epoch: number) => boolean,
): void {
  const epoch = runEpoch(planPath);
  const path = resumeMarkerPath(planPath);
  const occupant = ledgerOccupant(path);
  if (epoch === undefined || occupant.kind === 'refused') return;
  const marker = parseMarker(occupant, epoch);
  if (!change(marker, epoch)) return;
  healPlant(path, occupant);
  writeStepFile(path, JSON.stringify(marker));
}

/** Those before the current one, if the user has resumed the review in it. */
export function priorSessionEntries(
  planPath: string,
  env: NodeJS.ProcessEnv = process.env,
): PriorSession[] {
  const [sessionId, epoch] = [readSessionId(env), runEpoch(planPath)];
  if (!sessionId || epoch === undefined || !resumeAuthorized(planPath, sessionId, epoch)) return [];
  const entries = parseSessions(ledgerOccupant(runSessionsPath(planPath)), epoch).sort(
    (one, other) => one.atMs - other.atMs,
  );
  const current = entries.findIndex(entry => isSameSession(entry.sessionId, sessionId));
  const prior = current < 0 ? entries : entries.slice(0, current);
  return prior.map(({ sessionId: id, atMs }, index) => {
    const next = entries[index + 1];
    return { sessionId: id, atMs, ...(next && { endsAtMs: next.atMs }) };
  });
}

function resumeAuthorized(planPath: string, sessionId: string, epoch: number): boolean {
  const { resumes } = parseMarker(ledgerOccupant(resumeMarkerPath(planPath)), epoch);
  return resumes.some(entry => isSameSession(entry.sessionId, sessionId));
}

/** When the change was captured: what is older belongs to another run. */
export function runEpoch(planPath: string): number | undefined {
  return statSync(planPath, { throwIfNoEntry: false })?.mtimeMs;
}

export function readSessionId(env: NodeJS.ProcessEnv): string | undefined {
  const id = env['TARN_CODE_SESSION_ID']?.trim();
  return id && SESSION_ID.test(id) ? id : undefined;
}

/** Under this name the files of a session lie. */
export function sessionPathKey(sessionId: string): string {
  return sessionId.replace(/[^\w-]/g, '_');
}

function isSameSession(one: string, other: string): boolean {
  return sessionPathKey(one) === sessionPathKey(other);
}

function healPlant(path: string, occupant: Occupant): void {
  if (occupant.kind === 'plant') rmSync(path, { recursive: true, force: true });
}

function parseSessions(occupant: Occupant, epoch: number): SessionEntry[] {
  const entries = occupant.kind === 'ok' ? parseJson(occupant.text) : undefined;
  return readEntries(entries, epoch).filter(isSessionEntry);
}

function parseMarker(occupant: Occupant, epoch: number): ResumeMarker {
  const marker = occupant.kind === 'ok' ? parseJson(occupant.text) : undefined;
  return {
    resumes: readEntries(readMember(marker, 'resumes'), epoch).filter(isSessionEntry),
    restarts: readEntries(readMember(marker, 'restarts'), epoch).flatMap(entry => {
      const reason = readMember(entry, 'reason');
      return typeof reason === 'string' ? [{ ...entry, reason }] : [];
    }),
  };
}

/** A plan that was written anew keeps its time, but for parts of a millisecond. */
function readEntries(value: unknown, epoch: number): RunEntry[] {
  const entries = Array.isArray(value) ? value.filter(isRunEntry) : [];
  return entries.filter(({ planMtimeMs }) => Math.abs(planMtimeMs - epoch) <= 1);
}

function isRunEntry(value: unknown): value is RunEntry {
  return isRecord(value) && Number.isFinite(value['atMs']) && Number.isFinite(value['planMtimeMs']);
}

function isSessionEntry(entry: RunEntry): entry is SessionEntry {
  const id = readMember(entry, 'sessionId');
  return typeof id === 'string' && SESSION_ID.test(id);
}

function runSessionsPath(planPath: string): string {
  return join(promptRecordDir(planPath), 'run-sessions.json');
}

function resumeMarkerPath(planPath: string): string {
  return join(promptRecordDir(planPath), 'resume.json');
}

const MAX_LEDGER_BYTES = 1_024 * 1_024;
const SESSION_ID = /^[A-Za-z\d][\w.-]{0,127}$/;
