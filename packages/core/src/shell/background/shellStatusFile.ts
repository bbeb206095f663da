import { createDebugLogger } from '../../log/debugLogger.ts';
import { atomicWriteFileSync } from '../../utils/files/atomicWrite.ts';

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
  ];
  try {
    const text = `${lines.filter(Boolean).join('\n')}\n`;
    atomicWriteFileSync(getShellStatusPath(outputFile), text, { mode: 0o600, noFollow: true });
  } catch (error) {
    log.warn(`The status file of ${outputFile} could not be written:`, error);
  }
}

export function statusFileGuidance(outputFile: string): string {
  return `status file: ${getShellStatusPath(outputFile)}
To learn whether the process still runs, read the status file: it says "status: running|completed|failed|cancelled". Don't judge by the output file. Programs that are not attached to a terminal write their output in blocks, so an empty output file is normal while the process lives. If you need live output, run the command again with unbuffered output, for example \`python -u\` or \`stdbuf -oL\`.`;
}

const log = createDebugLogger('SHELL');
