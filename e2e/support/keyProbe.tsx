/**
 * Mounts the interface's input in a terminal and writes each of its events as a line of JSON to a
 * file: `node keyProbe.mjs <file> [delay]`. For `delay` milliseconds it only captures what is typed,
 * as the program does at its start. Ctrl+Q ends it.
 */
import { appendFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { startEarlyInputCapture } from '@tarn-code/cli/ui/input/earlyInputCapture';
import { disableMouseEvents, enableMouseEvents } from '@tarn-code/cli/ui/input/mouseReports';
import { useFocus } from '@tarn-code/cli/ui/input/useFocus';
import { useKeypress } from '@tarn-code/cli/ui/input/useKeypress';
import { render } from '@tarn-code/cli/ui/renderer/inkToolkit';
import { detectTerminalThemeAsync } from '@tarn-code/cli/ui/terminal/terminalBackground';
import { exitAfterCleanup } from '@tarn-code/core/runtime/exitCleanup';
import { Text } from 'ink';
import { useEffect } from 'react';
import {
  KeypressProvider,
  useMouseContext,
} from '../../packages/cli/src/ui/input/KeypressProvider.tsx';

const [file = '', delay = '0'] = process.argv.slice(2);

startEarlyInputCapture();
process.stdout.write('capturing\r\n');
const background = detectTerminalThemeAsync();
await wait(Number(delay));
const app = render(
  <KeypressProvider>
    <Probe />
  </KeypressProvider>,
  { exitOnCtrlC: false },
);
report({ background: await background });

function Probe() {
  const isFocused = useFocus();
  const { subscribe, unsubscribe } = useMouseContext();
  useKeypress(
    key => {
      report(key);
      if (key.ctrl && key.name === 'q') {
        app.unmount();
        void exitAfterCleanup(0);
      }
    },
    { isActive: true },
  );
  useEffect(() => {
    subscribe(report);
    enableMouseEvents(process.stdout, 'any');
    return () => {
      disableMouseEvents(process.stdout, 'any');
      unsubscribe(report);
    };
  }, [subscribe, unsubscribe]);
  return <Text>{isFocused ? 'ready' : 'elsewhere'}</Text>;
}

function report(event: object): void {
  appendFileSync(file, `${JSON.stringify(event)}\n`);
}
