import type { Config } from '@tarn-code/core/config/config';
import { registerSyncCleanup } from '@tarn-code/core/runtime/exitCleanup';
import {
  createContext,
  type ReactNode,
  useContext,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { noteInteraction } from '../../housekeeping/noteInteraction.ts';
import { leaveRawMode, resetTerminalModes } from '../../runtime/terminalReset.ts';
import { useStdin, useStdout } from '../renderer/elements.ts';
import { marksPastes } from '../terminal/kittyProtocol.ts';
import { ClickSeries } from './clickSeries.ts';
import {
  stopAndGetCapturedInput,
  stopEarlyInputCapture,
  takePartialTerminalResponse,
} from './earlyInputCapture.ts';
import { EventChannel, type Subscription } from './eventChannel.ts';
import { InputDecoder } from './inputDecoder.ts';
import type { KeypressEvent } from './keypressEvent.ts';
import type { TerminalMouseEvent } from './mouseReports.ts';

export interface KeypressProviderProps {
  children: ReactNode;
  debugKeystrokeLogging?: boolean;
  /** For telemetry. */
  config?: Config;
  /**
   * What was typed so far is for the next provider: a question that nobody has seen yet must not be
   * answered by it.
   */
  leavesEarlyInput?: boolean;
}

/**
 * Owns the terminal's input while it is mounted. Nothing else may read it: use neither `useInput` nor
 * `setRawMode` of the toolkit.
 */
export function KeypressProvider({
  children,
  debugKeystrokeLogging = false,
  config,
  leavesEarlyInput = false,
}: KeypressProviderProps): ReactNode {
  const { stdin } = useStdin();
  const { stdout } = useStdout();
  const [channels] = useState(() => ({
    // What was typed before the prompt is there belongs to the prompt.
    keys: new EventChannel<KeypressEvent>({ keepsFirstEvents: true }),
    mouse: new EventChannel<TerminalMouseEvent>(),
    focus: new EventChannel<boolean>(),
    clicks: new ClickSeries(),
  }));

  // A new setting must not make a new reader.
  const latest = useRef({ config, debugKeystrokeLogging });
  useLayoutEffect(() => {
    latest.current = { config, debugKeystrokeLogging };
  });

  // Removing a reader and adding the next in one tick loses nothing, which an effect that runs later
  // would.
  useLayoutEffect(() => {
    const { keys, mouse, focus, clicks } = channels;
    const decoder = new InputDecoder(
      {
        onKey: key => {
          noteInteraction();
          keys.broadcast(key);
        },
        onMouse: event => mouse.broadcast(clicks.mark(event)),
        onFocus: isFocused => focus.broadcast(isFocused),
        onOverflow: (length, sequence) =>
          void reportOverflow(latest.current.config, length, sequence),
      },
      { logsKeys: () => latest.current.debugKeystrokeLogging, marksPastes },
    );
    const read = (data: Buffer | string) => decoder.read(Buffer.from(data));

    const forgetReset = registerSyncCleanup(resetTerminalModes);
    if (stdin.isTTY) stdin.setRawMode(true);
    stdout.write(MARK_PASTES);
    if (leavesEarlyInput) stopEarlyInputCapture();
    else decoder.replay(stopAndGetCapturedInput());
    decoder.replay(takePartialTerminalResponse());
    stdin.on('data', read);
    stdin.resume();

    return () => {
      stdin.off('data', read);
      stdin.pause();
      leaveRawMode(stdin);
      stdout.write(DONT_MARK_PASTES);
      forgetReset();
      decoder.close();
    };
  }, [channels, stdin, stdout, leavesEarlyInput]);

  return (
    <KeypressContext value={channels.keys}>
      <MouseContext value={channels.mouse}>
        <FocusContext value={channels.focus}>{children}</FocusContext>
      </MouseContext>
    </KeypressContext>
  );
}

const MARK_PASTES = '\x1b[?2004h';
const DONT_MARK_PASTES = '\x1b[?2004l';

type KeyChannel = Pick<EventChannel<KeypressEvent>, 'subscribe' | 'unsubscribe' | 'broadcast'>;

const KeypressContext = createContext<KeyChannel | undefined>(undefined);
const MouseContext = createContext<Subscription<TerminalMouseEvent> | undefined>(undefined);
const FocusContext = createContext<Subscription<boolean> | undefined>(undefined);

export function useKeypressContext(): KeyChannel {
  return expectProvider(useContext(KeypressContext));
}

/** The reports come only while the terminal is asked for them with `enableMouseEvents`. */
export function useMouseContext(): Subscription<TerminalMouseEvent> {
  return expectProvider(useContext(MouseContext));
}

export function useFocusContext(): Subscription<boolean> {
  return expectProvider(useContext(FocusContext));
}

function expectProvider<T>(subscription: T | undefined): T {
  if (!subscription) throw new Error('Keys can only be read inside of a KeypressProvider.');
  return subscription;
}

async function reportOverflow(
  config: Config | undefined,
  length: number,
  sequence: string,
): Promise<void> {
  if (!config) return;
  const [{ logKittySequenceOverflow }, { KittySequenceOverflowEvent }] = await Promise.all([
    import('@tarn-code/core/telemetry/loggers'),
    import('@tarn-code/core/telemetry/events/interfaceEvents'),
  ]);
  logKittySequenceOverflow(config, new KittySequenceOverflowEvent(length, sequence));
}
