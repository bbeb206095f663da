/** Questions of the command line, for somebody at a terminal. */
import { createInterface } from 'node:readline/promises';
import { Writable } from 'node:stream';
import { writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import { wrapText } from '../ui/markdown/wrapText.ts';
import { whenShown } from '../ui/terminal/shownOutput.ts';

export function isAtTerminal(): boolean {
  return Boolean(process.stdin.isTTY && process.stdout.isTTY);
}

export interface Consent {
  /** What the user agrees to. Its first line says what it is about, and is repeated below a long text. */
  text: string;
  question: string;
  /** What Return alone means. */
  isYesDefault?: boolean;
}

/**
 * Shows the text page by page, and takes no key for an answer that was pressed before its end was on the
 * screen. The end of the input, or Ctrl-C, is no consent.
 */
export async function askForConsent({
  text,
  question,
  isYesDefault = false,
}: Consent): Promise<boolean> {
  const [title = ''] = text.split('\n');
  let isLong = false;
  for (let rest = text; rest; ) {
    const { columns, rows } = getWindow();
    const lines = wrapText(rest, columns, { hard: true });
    // The last row is for the question below.
    const page = lines.splice(0, Math.max(1, rows - 1));
    writeStdoutLine(page.join('\n'));
    if (!(await awaitKeyboardRest())) return false;
    rest = lines.join('\n');
    if (!rest) break;
    isLong = true;
    const answer = await ask(`${lines.length} more lines. Return reads on, q leaves: `);
    if (answer === undefined || /^[qn]/i.test(answer.trim())) return false;
  }
  if (isLong) writeStdoutLine(title);
  const answer = await ask(`${question} ${isYesDefault ? '[Y/n]' : '[y/N]'} `);
  if (answer === undefined) return false;
  return answer.trim() === '' ? isYesDefault : /^y(es)?$/i.test(answer.trim());
}

function getWindow(): { columns: number; rows: number } {
  const { columns, rows } = process.stdout;
  return { columns: columns || 80, rows: rows || 24 };
}

/**
 * Drops what was typed before the text was on the screen, and keys that are still held down: they answer
 * nothing that was read. False when the user leaves with Ctrl-C, or the input ends.
 */
function awaitKeyboardRest(): Promise<boolean> {
  const { stdin } = process;
  return new Promise(resolve => {
    let rest: NodeJS.Timeout | undefined;
    const finish = (isStillThere: boolean) => {
      clearTimeout(rest);
      stopWaiting();
      stdin.off('data', onData).off('end', onEnd).pause();
      stdin.setRawMode(false);
      resolve(isStillThere);
    };
    const onData = (keys: Buffer | string) => {
      if (/[\x03\x04]/.test(keys.toString())) finish(false);
      else rest?.refresh();
    };
    const onEnd = () => finish(false);
    // Only then the terminal also hands over a line that was not finished.
    stdin.setRawMode(true);
    stdin.on('data', onData).on('end', onEnd).resume();
    const stopWaiting = whenShown(stdin, () => {
      rest = setTimeout(finish, KEY_REST_MS, true);
    });
  });
}

/** Longer than most keyboards wait before they repeat a key. */
const KEY_REST_MS = 700;

/** Nothing when the input ends, or the user leaves with Ctrl-C. A secret is not shown. */
export async function ask(question: string, isSecret = false): Promise<string | undefined> {
  let isShown = true;
  const output = new Writable({
    write(chunk, _encoding, done) {
      if (isShown) process.stdout.write(chunk);
      done();
    },
  });
  const terminal = createInterface({ input: process.stdin, output, terminal: true });
  const closed = new Promise<undefined>(resolve => {
    terminal.once('close', () => resolve(undefined));
  });
  try {
    const answer = terminal.question(question);
    // The question has been written by now, and what is typed comes later.
    isShown = !isSecret;
    return await Promise.race([answer, closed]);
  } finally {
    terminal.close();
    if (isSecret) writeStdoutLine('');
  }
}
