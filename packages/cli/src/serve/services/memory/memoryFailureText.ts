/** What may be told of a failed memory task. Its texts come from agents and services, and may hold keys. */
import { redactLogCredentials } from '@tarn-code/core/log/logRedaction';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember } from '@tarn-code/core/utils/json/members';
import type { MemoryTaskKind } from './memoryTaskLane.ts';

export function publicErrorMessage(code: string, kind: MemoryTaskKind): string {
  if (code === 'remember_queue_full' && kind !== 'remember') {
    return 'Workspace memory task queue is full.';
  }
  if (code === `${kind}_timeout`) return `Workspace memory ${kind} timed out.`;
  return MESSAGES[code] ?? `Workspace memory ${kind} failed.`;
}

const MESSAGES: Readonly<Record<string, string>> = {
  managed_memory_unavailable: 'Managed memory is unavailable for this daemon workspace.',
  remember_path_escape: 'Remember agent touched a path outside managed memory.',
  remember_scope_mismatch: 'Remember agent wrote outside the requested memory scope.',
  remember_no_update: 'Remember agent did not update any memory.',
  remember_queue_full: 'Workspace memory remember queue is full.',
  workspace_draining: 'Workspace runtime is being removed.',
};

/** The first code on the way to the cause of the failure. */
export function getMemoryFailureCode(error: unknown, kind: MemoryTaskKind): string {
  const code = findOnTheWay(error, failure => {
    const data = readMember(failure, 'data');
    const candidates = [
      readMember(failure, 'code'),
      readMember(data, 'errorKind'),
      readMember(data, 'code'),
    ];
    // That the agent has refused is no reason yet. Its data has one.
    return candidates.find(each => typeof each === 'string' && each !== 'agent_error');
  });
  if (code === 'agent_timeout') return `${kind}_timeout`;
  return code ?? `${kind}_failed`;
}

export interface MemoryFailureDiagnostics {
  details?: string;
  debugDetails: string;
  stack?: string;
}

export function workspaceMemoryFailureDiagnostics(error: unknown): MemoryFailureDiagnostics {
  const details = clean(findDetails(error));
  const stack = clean(error instanceof Error ? error.stack : undefined);
  return {
    ...(details && { details }),
    debugDetails: details ?? '<details unavailable>',
    ...(stack && { stack }),
  };
}

function findDetails(error: unknown): string | undefined {
  return findOnTheWay(error, failure => {
    const data = readMember(failure, 'data');
    const candidates = [
      failure,
      readMember(data, 'details'),
      readMember(data, 'message'),
      readMember(failure, 'message'),
      data,
    ];
    return candidates.find(each => typeof each === 'string' && each !== '');
  });
}

/** Causes may form a circle. */
function findOnTheWay(error: unknown, find: (failure: unknown) => unknown): string | undefined {
  const seen = new Set<unknown>();
  let failure = error;
  for (let depth = 0; depth <= MAX_REMEMBER_ERROR_CAUSE_DEPTH; depth++) {
    if (seen.has(failure)) return undefined;
    seen.add(failure);
    const found = find(failure);
    if (typeof found === 'string') return found;
    if (!isRecord(failure) && !(failure instanceof Error)) return undefined;
    failure = readMember(failure, 'cause');
  }
  return undefined;
}

/** Characters that nobody sees could hide a key from the patterns that look for it. */
function clean(text: string | undefined): string | undefined {
  if (!text) return undefined;
  const visible = text
    .replace(/\b(basic|bearer|digest|negotiate|token)[\p{Cf}\p{Cc}\p{Zs}]+/giu, '$1 ')
    // Within a key, each of these would end it for the patterns.
    .replace(/\p{Cf}|[^\P{Cc}\n\r\t]/gu, '')
    .replace(/\p{Zs}/gu, ' ');
  return capRememberErrorText(redactLogCredentials(visible));
}

export function capRememberErrorText(text: string): string {
  if (text.length <= MAX_REMEMBER_ERROR_DETAILS_CHARS) return text;
  const end = MAX_REMEMBER_ERROR_DETAILS_CHARS - CUT.length;
  // Half a sign is no text.
  const isSplit = /[\ud800-\udbff]/.test(text.charAt(end - 1));
  return text.slice(0, isSplit ? end - 1 : end) + CUT;
}

const CUT = '... [truncated]';
const MAX_REMEMBER_ERROR_CAUSE_DEPTH = 5;
const MAX_REMEMBER_ERROR_DETAILS_CHARS = 2000;
