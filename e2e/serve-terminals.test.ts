/** Terminals on the daemon's machine, as the page in the browser uses them. */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DaemonClient } from '@tarn-code/cli/daemonClient/client';
import { hasBrowser } from '@tarn-code/testkit/browser/installBrowser';
import { startBrowser } from '@tarn-code/testkit/browser/startBrowser';
import { isRunning } from '@tarn-code/testkit/conditions/isRunning';
import { expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { startDaemon } from './support/daemon.ts';
import { endAfterTest, home, useModelAndHome } from './support/scenario.ts';

useModelAndHome({ git: false });

// The terminal belongs to the daemon and not to the connection, so one id is opened twice here:
// what the first connection did must show up in the second.
test('a shell outlives its tab, a program that reads nothing holds up nobody, and the end is the end of all', async () => {
  const daemon = await startDaemon([], { SHELL: '/bin/sh' });
  const client = new DaemonClient({ baseUrl: daemon.url, WebSocket: WebSocket as never });
  const size = { cols: 80, rows: 24 };
  const { terminalId: id } = await client.createWorkspaceTerminal(size);
  // Each call attaches a new connection to the same id with a record of its own, so text in
  // `second.seen` reached the second connection itself. The exit code starts at -1, which no shell
  // ends with.
  const open = async () => {
    const seen = { text: '', isFull: false, exitCode: -1 };
    const terminal = await client.openTerminal(String(id), {
      onOutput: text => void (seen.text += text),
      onBackpressure: () => void (seen.isFull = true),
      onExit: exitCode => void (seen.exitCode = exitCode),
    });
    const waitFor = (text: string) => expect.poll(() => seen.text).toContain(text);
    return { terminal, seen, waitFor };
  };

  const first = await open();
  first.terminal.resize(100, 30);
  // `stty size` prints rows before columns, so `resize(100, 30)` is awaited as "30 100". The typed
  // command holds no such text, so its echo can't satisfy the wait.
  first.terminal.write('stty size; echo "$TARN_SERVER_TOKEN-"; pwd\r');
  await first.waitFor('30 100');
  await first.waitFor(home.project);
  // The background job prints after the tab has closed. Its echo has ")" after "late", so waiting
  // for "late" with a line end matches the output alone.
  first.terminal.write('(sleep 0.3; echo late) &\r');
  first.terminal.close();
  const second = await open();
  await second.waitFor('30 100');
  await second.waitFor('late\r\n');

  // 1 MB for a program that reads it, whole.
  writeFileSync(
    join(home.project, 'take.sh'),
    'stty raw -echo; head -c 1000000 > taken; stty sane\n',
  );
  // The script turns off echo and line editing, then reads exactly 1,000,000 bytes, as many as
  // 100,000 times the ten digits.
  second.terminal.write('sh take.sh; echo got it\r');
  await expect.poll(() => second.seen.text).toMatch(/got it\r\n.*take|sh take/);
  // The echo of the command already meets the match above, and it can come before `stty raw` has
  // run. Input sent that early would meet the line mode of the terminal, which limits and echoes
  // lines.
  await new Promise(resolve => setTimeout(resolve, 300));
  second.terminal.write('0123456789'.repeat(100_000));
  // In the echoed command "got it" follows "echo", so the line break in front picks out what the
  // shell printed after the script ended.
  await second.waitFor('\r\ngot it');
  expect(readFileSync(join(home.project, 'taken'), 'utf8')).toBe('0123456789'.repeat(100_000));

  // And for one that doesn't.
  second.terminal.write('stty raw -echo; sleep 60\r');
  await second.waitFor('sleep 60');
  // `sleep` doesn't read its input, so this text has nowhere to go and the client must be told of
  // backpressure.
  second.terminal.write('x'.repeat(1_500_000));
  second.terminal.write('y');
  await expect.poll(() => second.seen.isFull).toBe(true);
  // The daemon must still answer others while that input is stuck.
  const startedAt = Date.now();
  expect((await daemon.call('GET', '/health')).status).toBe(200);
  expect(Date.now() - startedAt).toBeLessThan(2_000);
  second.terminal.release();
  // 143 is 128 + 15, the usual status for an end by SIGTERM.
  await expect.poll(() => second.seen.exitCode).toBe(143);

  const { terminalId } = await client.createWorkspaceTerminal(size);
  const third = await client.openTerminal(String(terminalId), { onOutput() {} });
  // `nohup` ignores the hangup and the streams lead away from the terminal, so closing the
  // terminal alone wouldn't end this process. Its id goes to a file for the check below.
  third.write('(nohup sleep 600 >/dev/null 2>&1 & echo $! > pid)\r');
  // Gives 0 while the file is missing or still empty, so the poll waits through both.
  const readPid = () => {
    try {
      return Number(readFileSync(join(home.project, 'pid'), 'utf8'));
    } catch {
      return 0;
    }
  };
  await expect.poll(readPid).toBeGreaterThan(0);
  await client.closeWorkspaceTerminal(String(terminalId));
  await expect.poll(() => isRunning(readPid()), { timeout: 10_000 }).toBe(false);
  expect((await daemon.call('POST', '/workspace/terminals', { ...size, cwd: '/' })).status).toBe(
    400,
  );
});

test.runIf(hasBrowser)(
  'the page finds its shell again, and a new one when that has ended',
  async () => {
    const daemon = await startDaemon([], { SHELL: '/bin/sh' });
    const browser = await startBrowser();
    endAfterTest(() => browser.close());
    const page = await browser.newPage();
    await page.setViewport({ width: 1280, height: 800 });
    // Serves the first visit and the reload. The panel may already be open after a reload, so the
    // button is clicked only when it is absent.
    const open = async () => {
      await page.goto(daemon.url);
      await page.waitForSelector('textarea');
      if (!(await page.$('.terminalPanel'))) await page.click('button[aria-label="Terminal"]');
      await page.waitForSelector('.xterm-screen');
    };
    // Joins the rows of the terminal with the status message, and turns non-breaking spaces into
    // plain ones so that the patterns below can match.
    const read = async () => {
      const selector = '.xterm-rows, .terminalPanel [role="status"]';
      const texts = await page.$$eval(selector, elements =>
        elements.map(element => Reflect.get(element, 'innerText')),
      );
      return texts.join('\n').replaceAll('\u00a0', ' ');
    };
    await open();
    await expect.poll(read, { timeout: 10_000 }).toMatch(/[$#] /);
    // The shell computes 42, so the number can't come from the echo. A width other than 80 shows
    // that the panel's own size reached the shell.
    await page.keyboard.type('pwd; echo $((6*7)) $(tput cols)\n');
    await expect.poll(read).toContain(home.project);
    await expect.poll(read).toMatch(/42 (?!80)\d+/);
    await page.keyboard.down('Control');
    await page.keyboard.press('F6');
    await page.keyboard.up('Control');
    expect(await page.evaluate(() => document.activeElement?.tagName)).toBe('TEXTAREA');

    // Loading the page anew must bring back the old output, without a command being typed again.
    await open();
    await expect.poll(read).toMatch(/42 \d+/);
    await page.click('.xterm-screen');
    await page.keyboard.type('exit 3\n');
    await expect.poll(read).toContain('The shell has ended (3).');
    await page.click('xpath///button[.="New terminal"]');
    await expect.poll(read).not.toContain('has ended');
    // 49 proves that the new shell runs commands, and the missing "42 " that the old screen is
    // gone.
    await page.keyboard.type('echo $((7*7))\n');
    await expect.poll(read).toContain('49');
    expect(await read()).not.toContain('42 ');
  },
);
