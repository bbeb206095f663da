/** Gives the terminal to an interface, and gives it back whatever happens. */
import { registerCleanup } from '@tarn-code/core/runtime/exitCleanup';
import type { ReactNode } from 'react';
import { onTerminalReset } from '../../runtime/terminalReset.ts';
import { KeypressProvider, type KeypressProviderProps } from '../input/KeypressProvider.tsx';
import { watchSuspension } from '../terminal/suspension.ts';
import { createTerminalSession } from '../terminal/terminalSession.ts';
import { recordLastRenderError } from './lastRenderError.ts';
import type { ScreenStage, WholeScreenStage } from './screenStage.ts';
import type { ScreenViews } from './screenViews.ts';
import { TerminalCursorContext } from './terminalCursor.ts';

export interface InterfaceScreen {
  stage: ScreenStage;
  /** The same, when it shows a part of the conversation instead of printing all of it. */
  buffer?: WholeScreenStage;
  /** What this screen draws in a way of its own. */
  views?: ScreenViews;
  /** At the end the terminal shows what it showed before. */
  leavesNothing?: boolean;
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
  /** The terminal is ours again, but nobody knows what stands on it. */
  onReturn: () => void;
}

export interface OpenedScreen {
  screen: InterfaceScreen;
  /** Says whether the interface ended because it could not be drawn. */
  closed: Promise<{ hasFailed: boolean }>;
}

interface Toolkit extends Pick<InterfaceScreen, 'stage' | 'buffer' | 'views' | 'leavesNothing'> {
  hasOwnScreen: boolean;
  mount: (tree: ReactNode) => { unmount: () => void; waitUntilExit: () => Promise<unknown> };
  /** After the terminal was given back. */
  end: () => void;
}

export function holdTerminal(
  draw: (screen: InterfaceScreen) => ReactNode,
  { hasOwnScreen, mount, end, ...look }: Toolkit,
  { setTitle, onReturn, ...input }: OpenScreenOptions,
): OpenedScreen {
  const { stage } = look;
  const session = createTerminalSession({ setTitle, hasOwnScreen });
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
    () => session.close(),
    end,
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
    ...look,
    suspend: suspension.suspend,
    close,
    terminal: {
      leave: () => {
        leave();
        suspension.pause();
      },
      enter: () => {
        suspension.watch();
        session.enter();
        onReturn();
      },
    },
  };
  // Before the first frame: one that fails must find the way back.
  session.enter();
  const instance = mount(
    <KeypressProvider {...input}>
      <TerminalCursorContext value={stage.setCursor}>{draw(screen)}</TerminalCursorContext>
    </KeypressProvider>,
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
