/** Gives the terminal to the interface, and gives it back whatever happens. */
import { registerCleanup } from '@tarn-code/core/runtime/exitCleanup';
import { render } from 'ink';
import type { ReactNode } from 'react';
import { onTerminalReset } from '../../runtime/terminalReset.ts';
import { KeypressProvider, type KeypressProviderProps } from '../input/KeypressProvider.tsx';
import { guardOutput, writeToTerminal } from '../terminal/consolePatch.ts';
import { watchSuspension } from '../terminal/suspension.ts';
import { createTerminalSession } from '../terminal/terminalSession.ts';
import type { BufferStage } from './bufferStage.ts';
import { recordLastRenderError } from './lastRenderError.ts';
import { OutputStage } from './outputStage.ts';
import type { ScreenStage } from './screenStage.ts';
import { TerminalCursorContext } from './terminalCursor.ts';

export interface InterfaceScreen {
  stage: ScreenStage;
  /** The same, when it shows a part of the conversation instead of printing all of it. */
  buffer?: BufferStage;
  /** For programs that need the terminal for themselves. */
  terminal: { enter: () => void; leave: () => void };
  /** Ctrl+Z. */
  suspend: () => void;
  /** Takes the interface away. What it has printed stays. */
  close: () => void;
}

export interface OpenScreenOptions
  extends Pick<KeypressProviderProps, 'config' | 'debugKeystrokeLogging'> {
  setTitle: () => void;
  isScreenReaderEnabled?: boolean;
  /** Gives the interface a screen of its own. */
  createBuffer?: (write: (text: string) => void) => BufferStage;
  /** The terminal is ours again, but nobody knows what stands on it. */
  onReturn: () => void;
}

/** `closed` says whether the interface ended because it could not be drawn. */
export function openScreen(
  draw: (screen: InterfaceScreen) => ReactNode,
  { setTitle, isScreenReaderEnabled = false, createBuffer, onReturn, ...input }: OpenScreenOptions,
): { screen: InterfaceScreen; closed: Promise<{ hasFailed: boolean }> } {
  const endGuard = guardOutput();
  const buffer = createBuffer?.(writeToTerminal);
  const stage =
    buffer ?? new OutputStage(process.stdout, writeToTerminal, { isPlain: isScreenReaderEnabled });
  const session = createTerminalSession({ setTitle, hasOwnScreen: buffer !== undefined });
  const leave = () => {
    stage.eraseNow();
    session.leave();
  };
  const suspension = watchSuspension({
    terminal: { enter: session.enter, leave },
    onResume: () => {
      stage.keepScreen();
      onReturn();
    },
  });

  let app: { unmount: () => void } | undefined;
  const steps = [
    () => forgetReset(),
    () => suspension.dispose(),
    () => app?.unmount(),
    () => stage.close(),
    () => session.leave(),
    () => buffer && writeToTerminal(buffer.getConversation()),
    () => endGuard(),
  ];
  const close = () => {
    // Each one runs once, and a failure of one must not keep the terminal.
    for (let step = steps.shift(); step; step = steps.shift()) {
      try {
        step();
      } catch (error) {
        if (error instanceof Error) recordLastRenderError(error);
      }
    }
  };
  const forgetReset = onTerminalReset(close);
  registerCleanup(close);

  const screen: InterfaceScreen = {
    stage,
    ...(buffer && { buffer }),
    suspend: suspension.suspend,
    close,
    terminal: {
      leave,
      enter: () => {
        session.enter();
        onReturn();
      },
    },
  };
  // Before the first frame: one that fails must find the way back.
  session.enter();
  const instance = render(
    <KeypressProvider {...input}>
      <TerminalCursorContext value={stage.setCursor}>{draw(screen)}</TerminalCursorContext>
    </KeypressProvider>,
    {
      // Its type is that of a terminal's stream, of which the toolkit uses only what the stage has.
      stdout: stage as unknown as NodeJS.WriteStream,
      exitOnCtrlC: false,
      patchConsole: false,
      isScreenReaderEnabled,
    },
  );
  app = instance;
  const closed = instance.waitUntilExit().then(
    () => ({ hasFailed: false }),
    error => {
      recordLastRenderError(error instanceof Error ? error : new Error(String(error)));
      return { hasFailed: true };
    },
  );
  return { screen, closed };
}
