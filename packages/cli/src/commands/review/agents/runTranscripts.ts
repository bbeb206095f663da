/** Finds the transcripts of a run. Who can't see them says so: nobody may certify a run from nothing. */
import { lstatSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { getErrorMessage, hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { type AgentRecord, parseTranscript } from './agentRecord.ts';
import { priorSessionEntries, sessionPathKey } from './runLedger.ts';

export class TranscriptsUnavailableError extends Error {
  override readonly name = 'TranscriptsUnavailableError';
}

export interface TranscriptPaths {
  projectDir: string;
  sessionId: string;
  /** Where the session keeps what its agents do. */
  transcriptDir: string;
}

/**
 * Both variables are needed, and one that holds only spaces counts as missing. It throws instead
 * of returning nothing, so every reader of transcripts below fails in the same way.
 */
export function transcriptPaths(env: NodeJS.ProcessEnv = process.env): TranscriptPaths {
  const projectDir = env['TARN_CODE_PROJECT_DIR']?.trim();
  const sessionId = env['TARN_CODE_SESSION_ID']?.trim();
  if (projectDir && sessionId) {
    return { projectDir, sessionId, transcriptDir: agentFolder(projectDir, sessionId) };
  }
  throw new TranscriptsUnavailableError(
    "the CLI did not export TARN_CODE_PROJECT_DIR / TARN_CODE_SESSION_ID, so this run cannot find the harness's record of what its agents did",
  );
}

/**
 * The folder bears the path key and not the id itself: for the id `a.b` it is `a_b`.
 */
function agentFolder(projectDir: string, sessionId: string): string {
  return join(projectDir, 'subagents', sessionPathKey(sessionId));
}

/**
 * A folder that can't be listed is an error, whereas one that holds no matching transcript gives
 * an empty list. The cause is kept because readRunTranscripts looks for ENOENT in it.
 */
export function readTranscripts(
  since: number | undefined,
  env: NodeJS.ProcessEnv,
  diffPath: string,
): AgentRecord[] {
  const { transcriptDir, sessionId } = transcriptPaths(env);
  let names: string[];
  try {
    names = listAgentTranscriptFiles(transcriptDir);
  } catch (cause) {
    throw new TranscriptsUnavailableError(
      `no subagent transcripts at ${transcriptDir} (${getErrorMessage(cause)}). The harness writes one per agent; if there are none, either no agents ran or the harness could not write them.`,
      { cause },
    );
  }
  return recordsIn(transcriptDir, names, since, diffPath, { sessionId });
}

function listAgentTranscriptFiles(folder: string): string[] {
  return readdirSync(folder).filter(name => /^agent-.+\.jsonl$/.test(name));
}

/**
 * The window includes `since` and excludes `until`, both compared with the time at which the file
 * last changed.
 */
export function recordsIn(
  folder: string,
  names: readonly string[],
  since: number | undefined,
  diffPath: string,
  { until, sessionId }: { until?: number | undefined; sessionId: string },
): AgentRecord[] {
  return names.flatMap(name => {
    const path = join(folder, name);
    // A file that has vanished since the listing gets time 0, so any positive `since` drops it.
    const changedAt = lstatSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;
    // A session may have worked on much else before.
    if (since !== undefined && changedAt < since) return [];
    // What changed once the next session had taken over is not counted for this one.
    if (until !== undefined && changedAt >= until) return [];
    const record = parseTranscript(path, diffPath);
    const session = record?.recordedSession.toLowerCase();
    // A record that names no session is accepted on the strength of its folder. One that names
    // another session is dropped; case does not matter.
    return record && (session === '' || session === sessionId.toLowerCase()) ? [record] : [];
  });
}

export interface PriorSessionDir {
  sessionId: string;
  dir: string;
  /** The transcript of the session itself. */
  chatFile: string;
  /**
   * Missing when the ledger knows no later session, and then recordsIn sets no upper limit.
   */
  endsAtMs?: number;
}

export function priorSessionDirs(planPath: string, env: NodeJS.ProcessEnv): PriorSessionDir[] {
  const { projectDir } = transcriptPaths(env);
  return priorSessionEntries(planPath, env).flatMap(({ sessionId, endsAtMs }) => {
    const dir = agentFolder(projectDir, sessionId);
    // An earlier session without an agent folder is left out. As lstat does not follow links, a
    // link to a folder is left out too.
    if (!lstatSync(dir, { throwIfNoEntry: false })?.isDirectory()) return [];
    const chatFile = sessionTranscript(projectDir, sessionId);
    return [{ sessionId, dir, chatFile, ...(endsAtMs !== undefined && { endsAtMs }) }];
  });
}

/**
 * Here the id is used as it stands, not as its path key.
 */
export function sessionTranscript(projectDir: string, sessionId: string): string {
  return join(projectDir, 'chats', `${sessionId}.jsonl`);
}

/** Of this session and, when it goes on with a review, of those before. */
export function readRunTranscripts(
  planPath: string,
  since: number | undefined,
  env: NodeJS.ProcessEnv,
  diffPath: string,
  { currentDirOptional = false } = {},
): AgentRecord[] {
  // Has to come before readCurrent, which looks at whether there are earlier sessions.
  const prior = priorSessionDirs(planPath, env);
  const records = readCurrent();
  for (const { dir, sessionId, endsAtMs: until } of prior) {
    let names: string[];
    try {
      names = listAgentTranscriptFiles(dir);
    } catch {
      // An earlier session that can't be listed is skipped, while trouble with the current one is
      // thrown by readCurrent.
      continue;
    }
    const found = recordsIn(dir, names, since, diffPath, { until, sessionId });
    records.push(...found.map(record => ({ ...record, fromPriorSession: true as const })));
  }
  return records;

  function readCurrent(): AgentRecord[] {
    try {
      return readTranscripts(since, env, diffPath);
    } catch (error) {
      const isMissing =
        error instanceof TranscriptsUnavailableError && hasErrorCode(error.cause, 'ENOENT');
      // An empty result is allowed only if the folder does not exist, the caller permits it and an
      // earlier session can supply records. A folder that exists but can't be read still throws.
      if (isMissing && currentDirOptional && prior.length > 0) return [];
      throw error;
    }
  }
}
