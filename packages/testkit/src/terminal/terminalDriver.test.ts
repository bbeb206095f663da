/*
 * Runs small Node.js programs in a real pseudo-terminal and checks the driver from both sides:
 * what it reads from the screen and what the program receives. `start` puts the driver into a
 * shared variable, which the tests use and the hook after each of them closes. Most scenarios
 * first wait for a text that shows the program is ready, then send input or read a report. Input
 * is checked through an echo program that prints the bytes it got in escaped form.
 */
import { afterEach, expect, test } from 'vitest';
import { startTerminal, type TerminalDriver, type TerminalOptions } from './terminalDriver.ts';

let terminal: TerminalDriver;
afterEach(() => terminal.close());

test('sees texts, colours and styles', async () => {
  start(String.raw`process.stdout.write('\x1b[1;31mred\x1b[0m \x1b[38;2;255;136;0morange 漢')`);
  await terminal.waitForText('orange');
  const { lines, cells } = terminal.screen();
  expect(lines[0]).toBe('red orange 漢');
  // Colour 31 is place 1 in the palette, so it is read as a number; the exact colour below is read
  // as a text.
  expect(cells[0]?.[0]).toEqual({ text: 'r', width: 1, foreground: 1, styles: ['bold'] });
  expect(cells[0]?.[4]).toMatchObject({ text: 'o', foreground: '#ff8800' });
  // "red orange " fills columns 0 to 10.
  expect(cells[0]?.[11]).toMatchObject({ text: '漢', width: 2 });
});

test('draws an emoji as wide as terminals do', async () => {
  start(`process.stdout.write('😀|')`);
  await terminal.waitForText('|');
  // The emoji takes columns 0 and 1.
  expect(terminal.screen().cells[0]?.[2]).toMatchObject({ text: '|' });
});

// Elsewhere the system doesn't tell of line settings and processes.
test.runIf(process.platform === 'linux')('reports what a program leaves behind', async () => {
  // The program kills itself, so nothing can tidy up after it. It does so only once the child has
  // been spawned, and the detached child outlives it. Mouse encoding is switched on and off again,
  // so it must be missing from the report.
  start(`
    process.stdin.setRawMode(true);
    process.stdout.write('\\x1b[?1049h\\x1b[>1u\\x1b[?1049l\\x1b[?25l\\x1b[?2004h\\x1b[?1006h\\x1b[?1006l');
    const child = require('child_process').spawn('sleep', ['60'], { detached: true, stdio: 'ignore' });
    child.on('spawn', () => { console.log('ready'); process.kill(process.pid, 'SIGKILL'); });
  `);
  const { signal, modesLeft, childrenLeft } = await terminal.exit();
  expect(signal).toBe(9);
  // The order counts: modes switched off since the start, modes switched on, the keyboard
  // protocol, then the line settings.
  expect(modesLeft).toEqual([
    'cursor hidden',
    'bracketed paste',
    'keyboard protocol',
    ...['icrnl', 'isig', 'icanon', 'echo'].map(name => `terminal setting -${name}`),
  ]);
  expect(childrenLeft).toMatchObject([{ command: 'sleep 60' }]);
  await terminal.close();
  expect(terminal.childProcesses()).toEqual([]);
});

test('a tidy program leaves nothing', async () => {
  start(`
    process.stdin.setRawMode(true);
    process.stdout.write('\\x1b[?1049h\\x1b[>1u\\x1b[?25l\\x1b[?25h\\x1b[<u\\x1b[?1049l');
    process.exitCode = 3;
    process.stdin.setRawMode(false);
    process.stdin.unref();
  `);
  // Compares the whole report, so anything left behind by mistake fails here.
  expect(await terminal.exit()).toEqual({ code: 3, signal: 0, modesLeft: [], childrenLeft: [] });
});

test('sends keys, pastes and clicks in the form the program asked for', async () => {
  start(ECHO);
  await terminal.waitForText('ready');
  // Raw mode delivers this as byte 3 instead of interrupting the program.
  terminal.press('ctrl+c');
  terminal.press('shift+enter');
  terminal.press('up');
  terminal.paste('a\nb');
  await terminal.waitForText(String.raw`\x03\r\x1b[Aa\rb`);

  await terminal.type('on');
  // The driver encodes each key for the modes known at that moment, so the output that switches
  // them must have arrived first.
  await terminal.waitForText('switched on');
  terminal.press('ctrl+c');
  terminal.press('shift+enter');
  terminal.press('up');
  terminal.paste('a\nb');
  // The word stands at row 0 and column 0, which the mouse report counts from 1.
  terminal.click('ready');
  await terminal.waitForText(
    String.raw`\x1b[99;5u\x1b[13;2u\x1b[A\x1b[200~a\rb\x1b[201~\x1b[<0;1;1M\x1b[<0;1;1m`,
  );
});

// A trait that is null or false leaves a gap in the answers, while the size of 24 rows and 150
// columns is told in both cases.
test.each([
  [{}, String.raw`\x1b[?0u\x1b]11;rgb:1010/1010/1010\x1b\\\x1b[6;16;8t\x1b[8;24;150t\x1b[?62;22c`],
  [
    { keyboardProtocol: false, background: null, cellSize: null, deviceAttributes: '?6' },
    String.raw`\x1b[8;24;150t\x1b[?6c`,
  ],
])('answers as the terminal it plays: %o', async (traits, answers) => {
  start(ECHO, { terminal: traits });
  await terminal.waitForText('ready');
  await terminal.type('ask');
  await terminal.waitForText(`ask${answers}`);
});

test('a program hears of a new size', async () => {
  start(`
    process.stdout.on('resize', () => console.log(process.stdout.getWindowSize().join('x')));
    setInterval(() => {}, 1000);
    console.log('ready');
  `);
  // By then the listener is in place; an earlier resize could go unheard.
  await terminal.waitForText('ready');
  terminal.resize(90, 20);
  await terminal.waitForText('90x20');
  expect(terminal.screen().lines).toHaveLength(20);
});

test('a text that never comes fails with the screen', async () => {
  start(`console.log('all there is')`);
  // The program has ended, so the wait fails without using up its limit. The `s` flag lets the
  // pattern run from the message across line breaks into the screen.
  await expect(terminal.waitForText('more')).rejects.toThrow(/more can't come.*all there is/s);
});

/** Shows what it is sent, escaped; "on" and "ask" make it write to the terminal. */
const ECHO = String.raw`
  process.stdin.setRawMode(true);
  console.log('ready\r');
  let seen = '';
  process.stdin.on('data', data => {
    seen += data;
    const shown = JSON.stringify(String(data)).slice(1, -1).replaceAll('\\u00', '\\x');
    process.stdout.write(shown);
    if (seen.endsWith('on')) process.stdout.write('\r\nswitched on\r\n\x1b[>1u\x1b[?1h\x1b[?2004h\x1b[?1000h\x1b[?1006h');
    if (seen.endsWith('ask')) process.stdout.write('\x1b[?u\x1b]11;?\x07\x1b[16t\x1b[18t\x1b[c');
  });
`;

function start(program: string, options: TerminalOptions = {}): void {
  // Wide enough to keep the escaped echoes on one row: `waitForText` joins rows with line feeds,
  // so a wrapped text would not be found.
  terminal = startTerminal(process.execPath, ['-e', program], { columns: 150, ...options });
}
