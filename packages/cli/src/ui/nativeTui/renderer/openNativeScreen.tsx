import type { CliRenderer } from '@opentui/core';
import type { ReactNode } from 'react';
import { ErrorBoundary } from '../../components/history/ErrorBoundary.tsx';
import { fillElements } from '../../renderer/elements.ts';
import {
  holdTerminal,
  type InterfaceScreen,
  type OpenedScreen,
  type OpenScreenOptions,
} from '../../renderer/holdTerminal.tsx';
import { consumeLastRenderError } from '../../renderer/lastRenderError.ts';
import type { ScreenViews } from '../../renderer/screenViews.ts';
import { guardOutput, writeToTerminal } from '../../terminal/consolePatch.ts';
import { createRenderer } from './createRenderer.ts';
import { nativeElements, SurroundingsContext } from './elements.tsx';
import { toolkit } from './loadToolkit.ts';
import { NativeStage } from './nativeStage.ts';

/**
 * The screen of the second interface. `loadToolkit` must be done. Fails when it can't show anything, and
 * the terminal is free again.
 */
export async function openNativeScreen(
  draw: (screen: InterfaceScreen) => ReactNode,
  { views, ...options }: OpenScreenOptions & { views: ScreenViews },
): Promise<OpenedScreen> {
  const endGuard = guardOutput();
  const stage = new NativeStage(process.stdout, writeToTerminal);
  let renderer: CliRenderer;
  try {
    renderer = createRenderer(stage);
  } catch (error) {
    stage.close();
    endGuard();
    throw error;
  }
  fillElements(nativeElements);
  const shown = new Promise<undefined>(resolve => renderer.once('frame', () => resolve(undefined)));
  const opened = holdTerminal(
    draw,
    {
      stage,
      buffer: stage,
      views,
      hasOwnScreen: true,
      leavesNothing: true,
      mount: tree => mount(tree, renderer, stage),
      end: endGuard,
    },
    options,
  );
  const outcome = await Promise.race([shown, opened.closed]);
  if (outcome?.hasFailed) {
    opened.screen.close();
    throw consumeLastRenderError() ?? new Error('Nothing could be drawn.');
  }
  return opened;
}

function mount(tree: ReactNode, renderer: CliRenderer, stage: NativeStage) {
  let exit: (error?: unknown) => void = () => {};
  const ended = new Promise<void>((resolve, reject) => {
    exit = error => (error ? reject(error) : resolve());
  });
  const surroundings = {
    stdin: process.stdin,
    // Of its type the components use only what the stage has.
    stdout: stage as unknown as NodeJS.WriteStream,
    exit,
  };
  // Without this the toolkit keeps it to itself, and the rest of the screen stays empty.
  renderer.on('render:error', ({ error }: { error: Error }) => exit(error));
  const root = toolkit.createRoot(renderer);
  root.render(
    <ErrorBoundary onError={exit} fallback={() => null}>
      <SurroundingsContext value={surroundings}>{tree}</SurroundingsContext>
    </ErrorBoundary>,
  );
  return {
    waitUntilExit: () => ended,
    unmount: () => {
      // At once: the components still have to switch off what they have switched on.
      toolkit.flushSync(root.unmount);
      renderer.destroy();
      exit();
    },
  };
}
