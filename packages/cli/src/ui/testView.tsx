// For tests: a component on a screen of its own, with keys that reach it as typed ones do.
import { PassThrough } from 'node:stream';
import { stripVTControlCharacters } from 'node:util';
import type { ReactNode } from 'react';
import { onTestFinished, vi } from 'vitest';
import { KeypressProvider } from './input/KeypressProvider.tsx';
import { render } from './renderer/inkToolkit.ts';

export interface TestView {
  /** What stands on the screen now, without colours. */
  getFrame: () => string;
  /** Writes into the terminal, as the keyboard would. */
  type: (keys: string) => void;
  /** Waits until the screen shows a text. */
  see: (text: string) => Promise<void>;
  update: (element: ReactNode) => void;
}

export function showView(element: ReactNode, columns = 80): TestView {
  const stdin = Object.assign(new PassThrough(), { ref() {}, unref() {}, isTTY: false });
  const stdout = Object.assign(new PassThrough(), { columns, rows: 40 });
  let frame = '';
  stdout.on('data', data => {
    const text = stripVTControlCharacters(String(data));
    if (text.trim()) frame = text.trimEnd();
  });
  const view = render(
    <KeypressProvider>{element}</KeypressProvider>,
    // Only streams of a terminal have the rest of these types.
    { stdin: stdin as never, stdout: stdout as never, debug: true, exitOnCtrlC: false },
  );
  onTestFinished(() => view.unmount());
  return {
    getFrame: () => frame,
    type: keys => void stdin.write(keys),
    see: text =>
      vi.waitFor(() => {
        if (!frame.includes(text)) throw new Error(`The screen does not show "${text}":\n${frame}`);
      }, 4_000),
    update: next => view.rerender(<KeypressProvider>{next}</KeypressProvider>),
  };
}

/** For the rest of the file: `rest` takes a part of the time that passes for the component. */
export function useQuickRests(): void {
  // Time goes on by itself as well, for all else that waits.
  const toFake = ['setTimeout', 'clearTimeout', 'performance'] as const;
  vi.useFakeTimers({ toFake: [...toFake], shouldAdvanceTime: true });
}

/** Leaves the keyboard alone. In small steps, so that keys and drawings find their moment in it. */
export async function rest(ms: number): Promise<void> {
  for (let passed = 0; passed < ms; passed += STEP_MS) await vi.advanceTimersByTimeAsync(STEP_MS);
}

const STEP_MS = 10;
