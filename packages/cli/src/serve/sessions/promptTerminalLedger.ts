/*
 * Appends a JSON line to a session's ledger when a prompt starts and another when it ends, and
 * reads the lines back to tell how prompts ended. Writing goes through the sink; reading goes
 * through readTail, a split into lines and coercePromptLedgerRecord. The last record of a prompt
 * decides its state, so the order of lines matters. recallEnded closes whatever is still in flight
 * in the ledger, so it has to run before this daemon notes prompts of its own for that session.
 * Ledger and transcript are by default read only in their last 64 KiB.
 */
import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import type {
  PendingPrompt,
  PromptTerminal,
} from '@tarn-code/acp-bridge/bridge/turns/pendingPrompt';
import type { PromptLedger } from '@tarn-code/acp-bridge/bridge/turns/promptLedger';
import { toTerminalState } from '@tarn-code/acp-bridge/bridge/turns/turnStatus';
import { normalizeTurnResultError } from '@tarn-code/core/sessions/recording/turnResult';
import type { SessionService } from '@tarn-code/core/sessions/store/sessionService';
import { getErrorMessage, hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { writeLineSync } from '@tarn-code/core/utils/files/jsonl';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';

/**
 * Beside each transcript the daemon keeps which prompts were accepted and how they have ended, so that
 * it can tell after a crash which ones were cut off.
 */
export type PromptLedgerRecord = { v: 1; promptId: string; at: number } & (
  | { state: 'in_flight'; tailUuid?: string }
  | { terminal: PromptOutcome; code?: string; stopReason?: string }
);

/**
 * Derived from the list, so an outcome added there is also accepted by coercePromptLedgerRecord.
 */
type PromptOutcome = (typeof PROMPT_OUTCOMES)[number];
/** "interrupted" is written only for prompts that a daemon before this one has left behind. */
const PROMPT_OUTCOMES = ['completed', 'cancelled', 'error', 'interrupted'] as const;

type LedgerStore = Pick<SessionService, 'getPromptLedgerPath' | 'getSessionTranscriptPath'>;

/** A failure to write disturbs no prompt. */
export function createPromptLedgerSink(
  store: LedgerStore,
  log: (line: string) => void,
): PromptLedger {
  const append = (sessionId: string, record: PromptLedgerRecord) => {
    try {
      writeLineSync(store.getPromptLedgerPath(sessionId), record);
    } catch (error) {
      log(
        `prompt ledger append failed for session=${sessionId} promptId=${record.promptId}: ${getErrorMessage(error)}`,
      );
    }
  };
  return {
    noteInFlight(sessionId, promptId) {
      // Taken when the prompt is noted, so it marks where the transcript ended at that moment.
      // Without a readable transcript the record is written with no tailUuid.
      const tailUuid = readTranscriptTailUuid(store.getSessionTranscriptPath(sessionId));
      const state = 'in_flight';
      append(sessionId, { v: 1, promptId, state, ...(tailUuid && { tailUuid }), at: Date.now() });
    },
    recallEnded(sessionId) {
      const records = tryReadRecords(store.getPromptLedgerPath(sessionId), log);
      // The closing record goes to the file and to the array, so the answer below includes it
      // without a second read. On the next call that prompt's last record is terminal and it isn't
      // closed again. If the append fails, the prompt is still reported as interrupted.
      for (const promptId of danglingInFlightPromptIds(records)) {
        const record = { v: 1, promptId, terminal: 'interrupted', at: Date.now() } as const;
        append(sessionId, record);
        records.push(record);
      }
      return records.flatMap(record => {
        if (!('terminal' in record)) return [];
        const { promptId, terminal: outcome, at: endedAt, stopReason, code } = record;
        return [{ promptId, outcome, endedAt, stopReason, code }];
      });
    },
    noteTerminal: (sessionId, prompt, terminal) =>
      append(sessionId, promptLedgerTerminalRecord(prompt, terminal)),
  };
}

function tryReadRecords(path: string, log: (line: string) => void): PromptLedgerRecord[] {
  try {
    return readPromptLedgerRecords(path);
  } catch (error) {
    // An unreadable ledger counts as an empty one, so nothing is reported as ended and nothing is
    // marked interrupted.
    log(`prompt ledger could not be read: ${getErrorMessage(error)}`);
    return [];
  }
}

export function promptLedgerTerminalRecord(
  { promptId }: Pick<PendingPrompt, 'promptId'>,
  terminal: PromptTerminal,
): PromptLedgerRecord {
  const outcome = toTerminalState(terminal);
  const stopReason = terminal.kind === 'complete' ? terminal.result.stopReason : undefined;
  const code =
    terminal.kind === 'error' ? normalizeTurnResultError(terminal.error).code : undefined;
  // The stop reason is kept only if toTerminalState also calls the outcome completed; being of
  // kind 'complete' isn't enough.
  return {
    v: 1,
    promptId,
    terminal: outcome,
    ...(outcome === 'completed' && stopReason !== undefined && { stopReason }),
    ...(code !== undefined && { code }),
    at: Date.now(),
  };
}

/** The newest records of the session, oldest first. */
export function readPromptLedgerRecords(
  path: string,
  tailBytes = RECENT_TERMINALS_TAIL_BYTES,
): PromptLedgerRecord[] {
  const tail = readTail(path, tailBytes);
  if (!tail) return [];
  const lines = tail.text.split('\n');
  // The window may begin within a line.
  if (tail.isCut) lines.shift();
  // A line that is no known record coerces to undefined, which becomes an empty list that flatMap
  // drops. The others are kept.
  return lines.flatMap(line => coercePromptLedgerRecord(parseJson(line)) ?? []);
}

/** Prompts that were accepted and never ended: whoever ran them is gone. */
export function danglingInFlightPromptIds(records: readonly PromptLedgerRecord[]): string[] {
  // Later records replace earlier ones under the same id. With a in flight, b in flight, a
  // completed, only b is returned.
  const last = new Map<string, PromptLedgerRecord>();
  for (const record of records) last.set(record.promptId, record);
  return [...last.values()].filter(record => 'state' in record).map(({ promptId }) => promptId);
}

export function coercePromptLedgerRecord(value: unknown): PromptLedgerRecord | undefined {
  const promptId = readText(value, 'promptId');
  const at = readMember(value, 'at');
  const isKnown = readMember(value, 'v') === 1 && promptId !== undefined;
  // JSON has no infinity, but a number such as 1e999 parses to one, hence the check for a finite
  // value.
  if (!isKnown || typeof at !== 'number' || !Number.isFinite(at)) return undefined;
  if (readMember(value, 'state') === 'in_flight') {
    const tailUuid = readText(value, 'tailUuid');
    return { v: 1, promptId, state: 'in_flight', ...(tailUuid && { tailUuid }), at };
  }
  const terminal = PROMPT_OUTCOMES.find(outcome => outcome === readMember(value, 'terminal'));
  if (!terminal) return undefined;
  const [code, stopReason] = [readText(value, 'code'), readText(value, 'stopReason')];
  return {
    v: 1,
    promptId,
    terminal,
    ...(code !== undefined && { code }),
    ...(stopReason !== undefined && { stopReason }),
    at,
  };
}

/** The id of the last record, by which a prompt is found in the transcript again. */
export function readTranscriptTailUuid(path: string): string | undefined {
  try {
    const lines = readTail(path, TRANSCRIPT_TAIL_BYTES)?.text.split('\n') ?? [];
    // The newline at the end of the file leaves an empty piece after the split, which must not be
    // taken for the last record.
    const last = lines.findLast(line => line.trim() !== '');
    return readText(parseJson(last ?? ''), 'uuid') || undefined;
  } catch {
    return undefined;
  }
}

/** Nothing when there is no such file, or it is empty. */
function readTail(path: string, maxBytes: number): { text: string; isCut: boolean } | undefined {
  let file: number;
  try {
    file = openSync(path, 'r');
  } catch (error) {
    // Only a missing file counts as nothing. Other failures reach the caller: tryReadRecords logs
    // them, readTranscriptTailUuid gives undefined.
    if (hasErrorCode(error, 'ENOENT')) return undefined;
    throw error;
  }
  try {
    const { size } = fstatSync(file);
    const length = Math.min(size, maxBytes);
    if (length === 0) return undefined;
    const bytes = Buffer.alloc(length);
    // Reads the end of the file: of 100,000 bytes with a window of 65,536, it starts at 34,464 and
    // isCut is true. A character split at that point decodes wrongly, but it lies in the first
    // line, which the ledger reader drops.
    readSync(file, bytes, 0, length, size - length);
    return { text: bytes.toString('utf8'), isCut: size > length };
  } finally {
    closeSync(file);
  }
}

const TRANSCRIPT_TAIL_BYTES = 64 * 1024;
const RECENT_TERMINALS_TAIL_BYTES = 64 * 1024;
