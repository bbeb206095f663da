// Whether the terminal is dark or light, so that a theme fits it without being chosen.
import { spawnSync } from 'node:child_process';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { afterReading } from './queryLimit.ts';

export type TerminalBackground = 'dark' | 'light';

/** Each component from 0 to 1. */
export interface TerminalColor {
  r: number;
  g: number;
  b: number;
}

const logger = createDebugLogger('THEME');

/** A terminal answers within a few milliseconds, one behind a slow connection later. */
const OSC11_TIMEOUT_MS = 200;
const MACOS_TIMEOUT_MS = 3000;

let knownBackground: TerminalBackground | undefined;
let knownColor: TerminalColor | undefined;

/** What `detectTerminalThemeAsync` found, else what can be told without asking the terminal. */
export function getTerminalBackground(): TerminalBackground {
  return knownBackground ?? detectTerminalTheme();
}

/** The colour that the terminal named itself. */
export function getTerminalBackgroundColor(): TerminalColor | undefined {
  return knownColor;
}

export function detectTerminalTheme(): TerminalBackground {
  return (
    report('COLORFGBG', detectFromColorFgBg()) ??
    report('macOS system appearance', detectMacOSTheme()) ??
    assumeDark()
  );
}

/** Also asks the terminal, whose answer comes through standard input: somebody must read it. */
export function detectTerminalThemeAsync(): Promise<TerminalBackground> {
  detection ??= detectWithTerminal().finally(() => {
    detection = undefined;
  });
  return detection;
}

/** Who asks while another one waits for the answer gets the same one. */
let detection: Promise<TerminalBackground> | undefined;

async function detectWithTerminal(): Promise<TerminalBackground> {
  knownBackground =
    report('COLORFGBG (async path)', detectFromColorFgBg()) ??
    report('OSC 11 background query', await detectOsc11Theme()) ??
    report('macOS system appearance', detectMacOSTheme()) ??
    assumeDark();
  return knownBackground;
}

function report(
  source: string,
  background: TerminalBackground | undefined,
): TerminalBackground | undefined {
  if (background) logger.info(`Detected theme from ${source}: ${background}`);
  return background;
}

function assumeDark(): TerminalBackground {
  logger.info('Could not detect terminal theme, defaulting to dark');
  return 'dark';
}

/** Some terminals set it to the numbers of their colours, the background last. */
export function detectFromColorFgBg(
  value = process.env['COLORFGBG'],
): TerminalBackground | undefined {
  const background = Number.parseInt(value?.split(';').at(-1) ?? '', 10);
  if (Number.isNaN(background)) return undefined;
  return background === 7 || (background >= 9 && background <= 15) ? 'light' : 'dark';
}

export function detectMacOSTheme(
  platform: NodeJS.Platform = process.platform,
): TerminalBackground | undefined {
  if (platform !== 'darwin') return undefined;
  const { error, status, stdout, stderr } = spawnSync(
    'defaults',
    ['read', '-g', 'AppleInterfaceStyle'],
    { encoding: 'utf8', timeout: MACOS_TIMEOUT_MS, stdio: ['ignore', 'pipe', 'pipe'] },
  );
  if (!error && status === 0) return stdout.trim().toLowerCase() === 'dark' ? 'dark' : 'light';
  // The setting exists in dark mode only.
  const reason = `${stderr ?? ''} ${error ? getErrorMessage(error) : ''}`;
  return /does not exist/i.test(reason) ? 'light' : undefined;
}

export function detectOsc11Theme(
  stdin: NodeJS.ReadStream = process.stdin,
  stdout: NodeJS.WriteStream = process.stdout,
): Promise<TerminalBackground | undefined> {
  if (!stdin.isTTY || !stdout.isTTY) return Promise.resolve(undefined);
  return new Promise(resolve => {
    let received = '';
    const complete = (background: TerminalBackground | undefined) => {
      stopWaiting();
      stdin.off('data', look);
      resolve(background);
    };
    // Only looks: whoever reads the input drops the answer from it.
    const look = (data: Buffer | string) => {
      received += data.toString();
      const payload = /\x1b\]11;(.{0,100}?)(?:\x07|\x1b\\)/s.exec(received)?.[1];
      if (payload === undefined) return;
      knownColor = parseOscRgb(payload);
      complete(themeFromOscColor(payload));
    };
    const stopWaiting = afterReading(OSC11_TIMEOUT_MS, () => complete(undefined));
    stdin.on('data', look);
    stdout.write('\x1b]11;?\x07');
  });
}

export function themeFromOscColor(payload: string): TerminalBackground | undefined {
  const color = parseOscRgb(payload);
  if (!color) return undefined;
  return 0.2126 * color.r + 0.7152 * color.g + 0.0722 * color.b > 0.5 ? 'light' : 'dark';
}

/** `rgb:ffff/ffff/ffff` or `#ffffff`, with any usual number of digits. */
export function parseOscRgb(payload: string): TerminalColor | undefined {
  const named = /^rgba?:([\da-f]{1,4})\/([\da-f]{1,4})\/([\da-f]{1,4})$/i.exec(payload);
  if (named) return createColor(named.slice(1));
  const digits = /^#((?:[\da-f]{3})+)$/i.exec(payload)?.[1];
  if (!digits) return undefined;
  const size = digits.length / 3;
  return createColor([0, 1, 2].map(part => digits.slice(part * size, (part + 1) * size)));
}

function createColor([r = '0', g = '0', b = '0']: readonly string[]): TerminalColor {
  return { r: hexComponent(r), g: hexComponent(g), b: hexComponent(b) };
}

function hexComponent(digits: string): number {
  return Number.parseInt(digits, 16) / (16 ** digits.length - 1);
}
