import { redactLogCredentials } from '@tarn-code/core/log/logRedaction';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { EVENT_LOOP_STALL_PATTERN } from '../protocol/eventLoopStall.ts';

export interface StderrForwarderOptions {
  /** Stands before each line. */
  prefix: string;
  onDiagnosticLine?: ((line: string, level: 'warn') => void) | undefined;
}

export interface StderrForwarder {
  onData: (text: string) => void;
  onEnd: () => void;
}

/** Copies what a child writes on its standard error to that of this process, without its credentials. */
export function createStderrForwarder({
  prefix,
  onDiagnosticLine,
}: StderrForwarderOptions): StderrForwarder {
  let held = '';
  const forward = (line: string) => {
    if (line === '') return;
    const blockedMs = EVENT_LOOP_STALL_PATTERN.exec(line)?.[1];
    writeStderrLineSafe(prefix + (blockedMs ? `agent blocked for ${blockedMs} ms` : line));
    onDiagnosticLine?.(prefix + line, 'warn');
  };
  return {
    onData: text => {
      held += text;
      if (text.includes('\n')) {
        const lines = held.split('\n');
        held = lines.pop() ?? '';
        for (const line of lines) forward(redactLogCredentials(line));
      }
      while (held.length > STDERR_LINE_CAP_CHARS + KEPT_CHARS) {
        const { head, tail } = maskAllButEnd(held);
        forward(`${head.slice(0, STDERR_LINE_CAP_CHARS)} [truncated]`);
        held = head.slice(STDERR_LINE_CAP_CHARS) + tail;
      }
    },
    onEnd: () => {
      forward(redactLogCredentials(held));
      held = '';
    },
  };
}

/**
 * A key may lie across a cut, so it is masked before. The end stays as it is: more of a key may follow,
 * which could not be recognised behind a mask.
 */
function maskAllButEnd(text: string): { head: string; tail: string } {
  const masked = redactLogCredentials(text);
  for (let kept = KEPT_CHARS; kept > 0; kept -= KEPT_STEP_CHARS) {
    const tail = text.slice(-kept);
    const maskedTail = redactLogCredentials(tail);
    // Else a key begins before the end and goes on in it.
    if (masked.endsWith(maskedTail)) return { head: masked.slice(0, -maskedTail.length), tail };
  }
  return { head: masked, tail: '' };
}

const STDERR_LINE_CAP_CHARS = 65_536;
const KEPT_CHARS = 4_096;
const KEPT_STEP_CHARS = 256;
