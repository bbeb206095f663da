import type { ReactNode } from 'react';
import { guardOutput, writeToTerminal } from '../terminal/consolePatch.ts';
import type { BufferStage } from './bufferStage.ts';
import {
  holdTerminal,
  type InterfaceScreen,
  type OpenedScreen,
  type OpenScreenOptions,
} from './holdTerminal.tsx';
import { render } from './inkToolkit.ts';
import { OutputStage } from './outputStage.ts';

interface FirstScreenOptions extends OpenScreenOptions {
  isScreenReaderEnabled?: boolean;
  /** Gives the interface a screen of its own. */
  createBuffer?: (write: (text: string) => void) => BufferStage;
}

/** The screen of the first interface. */
export function openScreen(
  draw: (screen: InterfaceScreen) => ReactNode,
  { isScreenReaderEnabled = false, createBuffer, ...options }: FirstScreenOptions,
): OpenedScreen {
  const endGuard = guardOutput();
  const buffer = createBuffer?.(writeToTerminal);
  const stage =
    buffer ?? new OutputStage(process.stdout, writeToTerminal, { isPlain: isScreenReaderEnabled });
  return holdTerminal(
    draw,
    {
      stage,
      ...(buffer && { buffer }),
      hasOwnScreen: buffer !== undefined,
      mount: tree =>
        render(tree, {
          // Its type is that of a terminal's stream, of which the toolkit uses only what the stage has.
          stdout: stage as unknown as NodeJS.WriteStream,
          exitOnCtrlC: false,
          patchConsole: false,
          isScreenReaderEnabled,
        }),
      end: () => {
        if (buffer) writeToTerminal(buffer.getConversation());
        endGuard();
      },
    },
    options,
  );
}
