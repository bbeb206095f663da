/*
 * Covers the way from an address to a running browser: whether a launch is worth a try, how
 * `BROWSER` becomes a command, which addresses are refused, and the start itself. The earlier
 * tests only pass in values and start nothing. The last two start real programs and register their
 * clean-up with `onTestFinished`, so that it also runs after a failed expectation.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { pathToFileURL } from 'node:url';
import { createFakePrograms } from '@tarn-code/testkit/programs/createFakePrograms';
import { expect, onTestFinished, test, vi } from 'vitest';
import {
  buildBrowserCommand,
  launchDetached,
  openBrowserSecurely,
  shouldAttemptBrowserLaunch,
  validateUrl,
} from './openBrowser.ts';

// An empty `CI` counts as unset. A text browser in `BROWSER` is recognised despite its folder,
// options and blanks, and rules out a launch on Linux but not on Windows.
test.each([
  [{ DISPLAY: ':0' }, 'linux', true],
  [{ WAYLAND_DISPLAY: 'w', SSH_CONNECTION: 'c' }, 'linux', true],
  [{}, 'linux', false],
  [{ DISPLAY: ':0', CI: '1' }, 'linux', false],
  [{ DISPLAY: ':0', CI: '' }, 'linux', true],
  [{ DISPLAY: ':0', BROWSER: ' /usr/bin/w3m -x ' }, 'linux', false],
  [{ BROWSER: 'w3m' }, 'win32', true],
  [{ SSH_CONNECTION: 'c' }, 'darwin', false],
  [{}, 'android', true],
  [{ DEBIAN_FRONTEND: 'noninteractive' }, 'darwin', false],
] as const)('with %j on %s a browser is worth a try: %s', (env, platform, expected) => {
  expect(shouldAttemptBrowserLaunch({}, env, platform)).toBe(expected);
});

/**
 * As a plain replacement string `$&` would insert the matched text, and a second pass would fill
 * in `%s` again. Both must arrive unchanged.
 */
const PAGE = 'https://h/?a=$&b=%s';

// The address replaces each `%s`, even inside a longer argument, and goes to the end when there is
// none. Quoted and bare pieces that touch form one argument, so `'x "y'z` becomes `x "yz`, while
// an empty `""` adds none.
test.each([
  ['firefox --new-tab %s', ['firefox', '--new-tab', PAGE]],
  ['"/my apps/b" "--a=%s b=%s"', ['/my apps/b', `--a=${PAGE} b=${PAGE}`]],
  [`b  'x "y'z  ""`, ['b', 'x "yz', PAGE]],
  ['lynx', undefined],
  [undefined, undefined],
])('BROWSER=%s', (browser, expected) => {
  const built = buildBrowserCommand(browser, PAGE);
  expect(built && [built.command, ...built.args]).toEqual(expected);
});

test('an open quote in BROWSER is reported', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  expect(buildBrowserCommand('"firefox', PAGE)).toBeUndefined();
  expect(warn).toHaveBeenCalledWith(
    'Invalid BROWSER environment variable, falling back to platform default.',
  );
  warn.mockRestore();
});

/**
 * The blank becomes `%20` in the address, so it matches a file path only once it is decoded.
 */
const file = join(tmpdir(), 'a b.html');
const fileUrl = pathToFileURL(file).href;

// Allowing a folder does not allow the files in it, as the fifth case shows. The URL parser
// silently drops a line feed, so the last case can only be caught in the raw text.
test.each([
  ['nonsense', {}, 'Invalid URL: nonsense'],
  ['ftp://h/', {}, 'Unsafe protocol: ftp:. Only http:, https: are allowed.'],
  [fileUrl, {}, 'Unsafe protocol: file:.'],
  [fileUrl, { allowFile: true }, 'allowedFilePaths is required'],
  [fileUrl, { allowFile: true, allowedFilePaths: [tmpdir()] }, 'not in the allowed file set'],
  ['https://h/\nx', {}, 'URL contains invalid characters'],
])('%s is refused', (url, options, message) => {
  expect(() => validateUrl(url, options)).toThrow(message);
});

test('a file may be opened when it is named itself', () => {
  // The entry is relative to the working folder, so it must be made absolute before it can match.
  // Passing means not throwing.
  validateUrl(fileUrl, { allowFile: true, allowedFilePaths: [relative('', file)] });
});

test('starts the browser as it is configured, and fails when it cannot', async () => {
  const programs = createFakePrograms();
  onTestFinished(programs.remove);
  programs.add('browser', { recordsEnv: true });
  const env = { PATH: programs.path, BROWSER: 'browser', SHELL: 'x', TARN_SERVER_TOKEN: 's' };
  await openBrowserSecurely(PAGE, {}, env);
  // The launch does not wait for the browser to finish, so the record of the call may come later.
  await vi.waitFor(() => expect(programs.calls()[0]?.endedAt).toBeDefined(), 5_000);
  const [call] = programs.calls();
  expect(call?.arguments).toEqual([PAGE]);
  // Rules out the value and not the variable, because some shells set `SHELL` themselves when it
  // is missing.
  expect(call?.env).not.toMatchObject({ SHELL: 'x' });
  expect(call?.env).not.toHaveProperty('TARN_SERVER_TOKEN');
  await expect(openBrowserSecurely(PAGE, {}, { BROWSER: '/missing/b' })).rejects.toThrow('ENOENT');
});

test('what was opened is no child of this process, and is not ended with it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tarn-opened-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const pidFile = join(folder, 'pid');
  // The shell writes its own process number to the file, whose path arrives as `$0`. `exec` then
  // turns the same process into `sleep`, so the number stays valid.
  await launchDetached('sh', ['-c', 'echo $$ > "$0"; exec sleep 60', pidFile]);
  const pid = await vi.waitFor(() => {
    const text = readFileSync(pidFile, 'utf8');
    // The file may be missing or still empty at first. The line break at its end shows that the
    // number is complete, and until then `waitFor` tries again.
    expect(text).toMatch(/\n$/);
    return text.trim();
  });
  // Otherwise the detached `sleep` would outlive the test by up to a minute.
  onTestFinished(() => void process.kill(Number(pid)));
  const parent = execFileSync('ps', ['-o', 'ppid=', '-p', pid], { encoding: 'utf8' });
  expect(Number(parent)).not.toBe(process.pid);
});
