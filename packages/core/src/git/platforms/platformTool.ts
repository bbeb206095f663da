/** Calls the command-line tool of a code platform, again and again while the platform has a bad moment. */
import { execFileSync } from 'node:child_process';
import { sleepSync } from '../../utils/async/sleepSync.ts';
import { readMember } from '../../utils/json/members.ts';

export interface PlatformToolOptions {
  env: NodeJS.ProcessEnv;
  timeoutMs: number;
  retriesTransientErrors: boolean;
  input?: string;
}

/** Blocks until the tool has ended: for short processes with one job. */
export function execPlatformTool(
  tool: string,
  toolArguments: readonly string[],
  { env, timeoutMs, retriesTransientErrors, input }: PlatformToolOptions,
): Buffer {
  for (let attempt = 1; ; attempt++) {
    try {
      return execFileSync(tool, toolArguments, {
        env,
        stdio: [input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
        maxBuffer: 64 * 1_024 * 1_024,
        timeout: timeoutMs,
        windowsHide: true,
        ...(input !== undefined && { input }),
      });
    } catch (error) {
      if (!retriesTransientErrors || attempt > MAX_RETRIES || !isTransient(error)) throw error;
      const delay = BASE_DELAY_MS * attempt;
      process.stderr.write(
        `${tool} transient error (attempt ${attempt}/${MAX_RETRIES}), retrying in ${delay}ms…\n`,
      );
      sleepSync(delay);
    }
  }
}

function isTransient(error: unknown): boolean {
  const message = error instanceof Error ? error.message : '';
  const said = [message, readMember(error, 'stdout'), readMember(error, 'stderr')].join('\n');
  // A tool that hangs would do so three times more.
  return readMember(error, 'code') !== 'ETIMEDOUT' && TRANSIENT_RE.test(said);
}

const MAX_RETRIES = 3;
const BASE_DELAY_MS = 1_000;
const TRANSIENT_RE =
  /\b(?:429|50[234])\b|ECONNRESET|ECONNREFUSED|ETIMEDOUT|EAI_AGAIN|socket hang up|connection reset|bad gateway|service unavailable|gateway time-?out|i\/o timeout|TLS handshake timeout/i;

/** The text of an output, without what Windows and the shell add to it. */
export function readToolText(output: Buffer): string {
  return output.toString('utf8').replaceAll('\r\n', '\n').trim();
}
