import type { EventEmitter } from 'node:events';
import { PassThrough } from 'node:stream';
import type { CliRenderer } from '@opentui/core';
import { watchLayout } from './layoutElement.ts';
import { toolkit } from './loadToolkit.ts';
import type { NativeStage } from './nativeStage.ts';

/**
 * The toolkit's renderer, as a mere painter: it neither sets up the terminal nor reads its keys, and
 * keeps out of the life of the process.
 */
export function createRenderer(stage: NativeStage): CliRenderer {
  const listeners = EVENTS.map(event => emitter.rawListeners(event));
  const hadWindow = 'window' in globalThis;
  const renderer = new toolkit.CliRenderer(
    // It uses nothing of a terminal's streams that these don't have, and reads nothing.
    new PassThrough() as unknown as NodeJS.ReadStream,
    stage as unknown as NodeJS.WriteStream,
    stage.columns,
    stage.rows,
    {
      screenMode: 'alternate-screen',
      consoleMode: 'disabled',
      openConsoleOnError: false,
      exitOnCtrlC: false,
      exitSignals: [],
      useKittyKeyboard: null,
      remote: false,
      targetFps: FRAMES_PER_SECOND,
      maxFps: FRAMES_PER_SECOND,
      debounceDelay: 1,
      useMouse: false,
      autoFocus: false,
    },
  );
  // It would print what the program's own handlers report, and let it go on.
  for (const [index, event] of EVENTS.entries()) {
    for (const listener of emitter.rawListeners(event)) {
      if (listeners[index]?.includes(listener)) continue;
      emitter.off(event, listener as (...values: unknown[]) => void);
    }
  }
  // Other libraries would take this for a browser.
  if (!hadWindow) Reflect.deleteProperty(globalThis, 'window');

  renderer.setCursorPosition(0, 0, false);
  watchLayout(renderer);
  stage.setRenderer(renderer);
  return renderer;
}

const emitter: EventEmitter = process;
const EVENTS = ['warning', 'uncaughtException', 'unhandledRejection'] as const;
const FRAMES_PER_SECOND = 30;
