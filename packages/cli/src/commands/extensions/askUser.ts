/** The questions of an installation, for somebody at a terminal. */
import { createInterface } from 'node:readline/promises';
import { Writable } from 'node:stream';
import type { InstallRequest } from '@tarn-code/core/extensions/install/installExtension';
import { writeStderrLine, writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import { describeConsent } from '../../slashCommands/shared/extensionConsent.ts';
import { makeVisibleLine } from '../../text/visibleText.ts';

export interface AskOptions {
  /** The user has agreed in advance. */
  hasConsent: boolean;
}

type Questions = Pick<InstallRequest, 'requestConsent' | 'requestSetting' | 'choosePlugin'>;

export function createQuestions({ hasConsent }: AskOptions): Questions {
  return {
    async requestConsent(request) {
      writeStdoutLine(describeConsent(request));
      if (hasConsent) return true;
      if (!isAtTerminal()) {
        writeStderrLine('Nobody is there to agree. With --consent you agree in advance.');
        return false;
      }
      if (!(await awaitKeyboardRest())) return false;
      const answer = await ask('Continue? [Y/n] ');
      return answer !== undefined && ['', 'y'].includes(answer.trim().toLowerCase());
    },
    async requestSetting({ name, description, sensitive }, extension) {
      if (!isAtTerminal()) {
        writeStderrLine(`Set "${name}" later: tarn extensions settings set ${extension} "${name}"`);
        return '';
      }
      if (description) writeStdoutLine(makeVisibleLine(description));
      return ask(`${makeVisibleLine(name)}: `, sensitive);
    },
    ...(isAtTerminal() && {
      async choosePlugin(marketplace) {
        const { pickPlugin } = await import('../../ui/dialogs/extensions/pickPlugin.tsx');
        const name = await pickPlugin(marketplace);
        if (name === undefined) throw new Error('Plugin selection cancelled.');
        return name;
      },
    }),
  };
}

export function isAtTerminal(): boolean {
  return Boolean(process.stdin.isTTY && process.stdout.isTTY);
}

/**
 * Drops what was typed during a long download, and keys that are still held down: they answer nothing that
 * was read. False when the user leaves with Ctrl-C, or the input ends.
 */
function awaitKeyboardRest(): Promise<boolean> {
  const { stdin } = process;
  return new Promise(resolve => {
    const finish = (isStillThere: boolean) => {
      clearTimeout(rest);
      stdin.off('data', onData).off('end', onEnd).pause();
      stdin.setRawMode(false);
      resolve(isStillThere);
    };
    const onData = (keys: Buffer | string) => {
      if (/[\x03\x04]/.test(keys.toString())) finish(false);
      else rest.refresh();
    };
    const onEnd = () => finish(false);
    const rest = setTimeout(finish, KEY_REST_MS, true);
    // Only then the terminal also hands over a line that was not finished.
    stdin.setRawMode(true);
    stdin.on('data', onData).on('end', onEnd).resume();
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
