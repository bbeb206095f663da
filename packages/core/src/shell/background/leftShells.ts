/**
 * Commands in the background end with their session, also when the program is killed. Who resumes the
 * session has to know, since the conversation still says that they run.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ChatRecord } from '../../sessions/records/chatRecord.ts';
import { cutText } from '../../utils/text/formatters.ts';
import { sanitizeLine } from '../../utils/text/sanitizeText.ts';
import { isGroupAlive } from '../execution/runningProcesses.ts';
import { getShellStatusPath, writeShellStatusFile } from './shellStatusFile.ts';

export interface LeftShell {
  shellId: string;
  command: string;
  /** There when it still runs. */
  pid?: number;
}

/** Those of whose end the conversation does not tell. */
export function findLeftShells(
  records: readonly Pick<ChatRecord, 'message'>[],
  outputFolder: string,
): LeftShell[] {
  const commands = new Map<string, string>();
  const left = new Map<string, string>();
  for (const part of records.flatMap(({ message }) => message?.parts ?? [])) {
    const { functionCall, functionResponse, text } = part;
    const { command, task_id: stopped } = functionCall?.args ?? {};
    if (functionCall?.id && typeof command === 'string') commands.set(functionCall.id, command);
    if (typeof stopped === 'string') left.delete(stopped);
    const [, ended] = (left.size > 0 && text && ENDED.exec(text)) || [];
    if (ended) left.delete(ended);
    if (!functionResponse) continue;
    const [, started] = STARTED.exec(String(functionResponse.response?.['output'] ?? '')) ?? [];
    const startedBy = commands.get(functionResponse.id ?? '');
    if (started && startedBy !== undefined) left.set(started, startedBy);
  }
  return [...left].slice(-MAX_SHELLS).map(([shellId, command]) => {
    const pid = settleStatus(join(outputFolder, `${shellId}.output`));
    const line = cutText(sanitizeLine(command), MAX_COMMAND_CHARS);
    return { shellId, command: line, ...(pid !== undefined && { pid }) };
  });
}

export function describeLeftShells(shells: readonly LeftShell[]): string {
  const lines = shells.map(({ shellId, command, pid }) => {
    const state =
      pid === undefined ? 'has ended' : `still runs as process ${pid}, but is not followed`;
    return `- ${shellId}, ${JSON.stringify(command)}: ${state}`;
  });
  return `These commands ran in the background when the session was left:\n${lines.join('\n')}\nStart again what is still needed.`;
}

const MAX_SHELLS = 10;
const MAX_COMMAND_CHARS = 200;

const STARTED = /^[^\n]*\. Its id is (shell-[0-9a-f]{8})\.\noutput file: /;
const ENDED = /<task-id>(shell-[0-9a-f]{8})<\/task-id>/;

/** Gives the process if it still runs. The file of one that was lost would say so for ever. */
function settleStatus(outputFile: string): number | undefined {
  let status: string;
  try {
    status = readFileSync(getShellStatusPath(outputFile), 'utf8');
  } catch {
    // The folder is cleaned up after some days.
    return undefined;
  }
  if (!status.startsWith('status: running\n')) return undefined;
  const pid = Number(/^pid: (\d+)$/m.exec(status)?.[1]);
  if (pid > 1 && isGroupAlive(pid)) return pid;
  writeShellStatusFile(outputFile, {
    status: 'cancelled',
    error: 'The session was ended by force.',
  });
  return undefined;
}
