import { createDebugLogger } from '../../log/debugLogger.ts';
import { atomicWriteFileSync } from '../../utils/files/atomicWrite.ts';
import { quoteForShell } from '../../utils/process/processRunner.ts';

export type BackgroundShellStatus = 'running' | 'completed' | 'failed' | 'cancelled';

export interface ShellStatusRecord {
  status: BackgroundShellStatus;
  pid?: number;
  exitCode?: number;
  error?: string;
}

/** Beside the output file, under the same name. */
export function getShellStatusPath(outputFile: string): string {
  return `${outputFile.replace(/\.output$/, '')}.status`;
}

/** The model reads this file to learn whether the command still runs. */
export function writeShellStatusFile(outputFile: string, record: ShellStatusRecord): void {
  const lines = [
    `status: ${record.status}`,
    record.pid !== undefined && `pid: ${record.pid}`,
    record.exitCode !== undefined && `exit code: ${record.exitCode}`,
    record.error && `error: ${record.error.replace(/\s+/g, ' ')}`,
    // The model reads this to learn when it changes, and would ask again and again.
    record.status === 'running' && adviseOnWaiting(outputFile),
  ];
  try {
    const text = `${lines.filter(Boolean).join('\n')}\n`;
    atomicWriteFileSync(getShellStatusPath(outputFile), text, { mode: 0o600, noFollow: true });
  } catch (error) {
    log.warn(`The status file of ${outputFile} could not be written:`, error);
  }
}

/** A single call that ends with the command and gives its end. The shell of Windows has other words. */
export function adviseOnWaiting(outputFile: string): string | undefined {
  if (process.platform === 'win32') return undefined;
  const files = quoteForShell(getShellStatusPath(outputFile).replace(/\.status$/, ''));
  return `to wait for its end, with a timeout that is long enough: while grep -qs '^status: running' ${files}.status; do sleep 1; done; tail -n 50 ${files}.*`;
}

export function statusFileGuidance(outputFile: string): string {
  return `status file: ${getShellStatusPath(outputFile)}
Read the status file to learn whether the process still runs: it says "status: running|completed|failed|cancelled". An empty output file tells nothing, since programs without a terminal write in blocks; for live output run the command again unbuffered, for example with \`python -u\` or \`stdbuf -oL\`.`;
}

const log = createDebugLogger('SHELL');
