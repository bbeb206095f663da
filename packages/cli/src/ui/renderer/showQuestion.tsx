import type { ReactNode } from 'react';
import { KeypressProvider, type KeypressProviderProps } from '../input/KeypressProvider.tsx';
import { writeToTerminal } from '../terminal/consolePatch.ts';
import { render } from './inkToolkit.ts';
import { OutputStage } from './outputStage.ts';

/** Shows something by itself, before there is an interface, until it ends the toolkit. Nothing of it stays. */
export async function showQuestion(
  question: ReactNode,
  input: Pick<KeypressProviderProps, 'leavesEarlyInput'> = {},
): Promise<void> {
  const stage = new OutputStage(process.stdout, writeToTerminal);
  const app = render(<KeypressProvider {...input}>{question}</KeypressProvider>, {
    // Its type is that of a terminal's stream, of which the toolkit uses only what the stage has.
    stdout: stage as unknown as NodeJS.WriteStream,
    exitOnCtrlC: false,
    patchConsole: false,
  });
  try {
    await app.waitUntilExit();
  } finally {
    stage.close();
  }
}
