/** Speaking a prompt in the terminal, with a recorder and a speech service that are played here. */
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import {
  type SpeechScript,
  type SpeechService,
  startSpeechService,
} from '@tarn-code/testkit/speechService/startSpeechService';
import type { TerminalDriver } from '@tarn-code/testkit/terminal/terminalDriver';
import { expect, test } from 'vitest';
import {
  endAfterTest,
  home,
  letKeyboardRest,
  openTarn,
  server,
  useModelAndHome,
} from './support/scenario.ts';
import { call } from './support/steps.ts';

useModelAndHome({ git: false });

/** Speaks until it is stopped. */
async function beginToSpeak(terminal: TerminalDriver): Promise<void> {
  // The key is pressed once, and the function returns only when the screen says `listening…`. A
  // key pressed after it therefore meets a recording that runs, not one that is still starting.
  terminal.press('ctrl+s');
  await terminal.waitForText('listening…');
}

/**
 * Each test calls this before `openTarn`, so that the settings and the address of the service are
 * there when the program starts.
 */
async function startVoice(
  voiceTransport: string,
  script: SpeechScript,
  mode: 'tap' | 'hold' = 'tap',
): Promise<SpeechService> {
  const service = await startSpeechService(script);
  endAfterTest(service.close);
  // The two halves of `openai:ear` are the provider key and the model id below, so they have to
  // change together. `EAR_KEY` only names a variable; its value comes from `installRecorder`.
  home.write(join(home.tarnHome, 'settings.json'), {
    voiceModel: 'openai:ear',
    general: { voice: { mode } },
    modelProviders: {
      openai: [
        {
          id: 'ear',
          baseUrl: service.url,
          envKey: 'EAR_KEY',
          voiceTransport,
          allowInsecureBaseUrl: true,
        },
      ],
    },
  });
  home.write('.tarn/keyterms.txt', 'quorvex # our cache\n');
  return service;
}

/** It hears something without an end, and leaves a file when it has ended. */
function installRecorder(): Record<string, string> {
  const folder = join(home.home, 'bin');
  mkdirSync(folder, { recursive: true });
  const recorder = join(folder, 'arecord');
  // The loop writes 3200 bytes, rests for 50 ms and begins again. When nobody reads its output any
  // more, `head` fails and `|| exit` ends the script, so no recorder is left running.
  writeFileSync(
    recorder,
    '#!/bin/sh\nwhile :; do head -c 3200 /dev/urandom || exit; sleep 0.05; done\n',
  );
  // A file written by `writeFileSync` has no execute bit, and without one it could not be started
  // as a command.
  chmodSync(recorder, 0o755);
  // The folder comes first in `PATH`, so this `arecord` is found before one that the machine may
  // have. The rest of `PATH` has to stay, since the script itself needs `head` and `sleep`.
  return { PATH: [folder, process.env['PATH']].join(delimiter), EAR_KEY: 'key-of-the-ear' };
}

test.each(['tarn-asr-chat', 'tarn-asr-realtime', 'lumeri-task-realtime'])(
  'dictated words stand at the cursor, and the model gets them: %s',
  async voiceTransport => {
    const service = await startVoice(voiceTransport, { sentences: ['the quorvex', 'cache'] });
    server.addSteps({ text: 'Mended.' });
    const terminal = await openTarn([], { env: installRecorder() });
    await terminal.type('mend today');
    // Five letters are five steps to the left, so the cursor stands between `mend ` and `today`.
    // The dictated words go in there and get a space behind them: `mend the quorvex cache today`.
    for (const _ of 'today') terminal.press('left');
    await beginToSpeak(terminal);
    // With the two realtime transports the first sentence is on a line of its own while the
    // recording still runs. For `tarn-asr-chat` the test looks for text only after the recording
    // has been stopped.
    if (voiceTransport !== 'tarn-asr-chat') await terminal.waitForText(/^\s*the quorvex\s*$/m);
    terminal.press('ctrl+s');
    await terminal.waitForText('mend the quorvex cache today');
    terminal.press('enter');
    await terminal.waitForText('Mended.');
    expect(server.requests.at(-1)?.lastMessage).toContain('mend the quorvex cache today');
    const [speech] = service.heard;
    expect(speech).toMatchObject({ model: 'ear', authorization: 'Bearer key-of-the-ear' });
    expect(speech?.audio.length).toBeGreaterThan(0);
    // `quorvex` comes from the `keyterms.txt` that `startVoice` writes. Hints are not asked of
    // `lumeri-task-realtime`.
    if (voiceTransport !== 'lumeri-task-realtime') expect(speech?.hints).toContain('quorvex');
  },
);

test('a recording that is thrown away leaves nothing behind, also when the key is pressed quickly', async () => {
  const service = await startVoice('lumeri-task-realtime', { sentences: ['first', 'second'] });
  const terminal = await openTarn([], { env: installRecorder() });
  // The first use loads what is needed for it, and there is one microphone all the same.
  for (let index = 0; index < 3; index++) terminal.press('ctrl+s');
  await terminal.waitForText('listening…');
  terminal.press('escape');
  await terminal.waitUntil(({ lines }) => !lines.join().includes('listening…'));
  // The presses come without a pause between them, so starts and stops overlap. The 300 ms after
  // them give whatever they set going time to show itself before Escape.
  for (let index = 0; index < 20; index++) terminal.press('ctrl+s');
  await new Promise(resolve => setTimeout(resolve, 300));
  terminal.press('escape');
  // A connection ends a little after the key, so this polls. One recording that is still open
  // keeps `every` false.
  await expect.poll(() => service.heard.every(speech => speech.hasEnded)).toBe(true);
  expect(terminal.screen().lines.join()).not.toMatch(/first|second|transcribing/);
  // Throwing away must not spoil the next use: a new recording hears `first`, and the second press
  // brings the rest.
  terminal.press('ctrl+s');
  await terminal.waitForText('first');
  terminal.press('ctrl+s');
  await terminal.waitForText('first second');
});

test('a key that is held records until it is let go, and not again after Escape', async () => {
  const service = await startVoice('tarn-asr-realtime', { sentences: ['held', 'words'] }, 'hold');
  const terminal = await openTarn([], { env: installRecorder() });
  // A held key reaches a terminal as the same key again and again, here every 50 ms, and letting
  // go is simply that no more come. `isDone` is asked before each press, so nothing is pressed if
  // it is true from the start.
  const hold = async (isDone: () => boolean) => {
    while (!isDone()) {
      terminal.press('ctrl+s');
      await new Promise(resolve => setTimeout(resolve, 50));
    }
  };
  const isShown = (text: string) => terminal.screen().lines.join('\n').includes(text);
  await hold(() => isShown('held'));
  terminal.press('escape');
  // The check counts down from 10 and is true at 0, so the key repeats ten times after Escape, for
  // about half a second.
  let repeats = 10;
  await hold(() => repeats-- === 0);
  await expect.poll(() => service.heard.every(speech => speech.hasEnded)).toBe(true);
  expect([service.heard.length, isShown('listening…')]).toEqual([1, false]);
  // 400 ms without the key are far longer than the 50 ms between repeats, so the key counts as let
  // go and the next press may record again.
  await new Promise(resolve => setTimeout(resolve, 400));
  await hold(() => isShown('held'));
  await terminal.waitForText('held words');
});

// In the first case the service repeats the key in its refusal, and the screen has to show
// `[REDACTED]` in its place. In the second a redirect is told as a failure like any other.
test.each([
  [{ refuse: 401, refusal: 'wrong key: key-of-the-ear' }, /answered 401\. wrong key: \[REDACTED\]/],
  [{ refuse: 302 }, /answered 302/],
])('what the service says about a failure is told without the key: %o', async (script, message) => {
  await startVoice('tarn-asr-chat', { sentences: ['never'], ...script });
  const terminal = await openTarn([], { env: installRecorder() });
  await beginToSpeak(terminal);
  terminal.press('ctrl+s');
  await terminal.waitForText(message);
  expect(terminal.screen().lines.join()).not.toContain('key-of-the-ear');
});

test('a question of the agent ends the recording, since it hides that there is one', async () => {
  const service = await startVoice('lumeri-task-realtime', { sentences: ['then', 'tag it'] });
  // The answer of the model is held back until `release('question')`, so that the recording
  // already runs when the question appears.
  server.addSteps({ ...call('run_shell_command', { command: 'touch x' }), hold: 'question' });
  const terminal = await openTarn([], { env: installRecorder() });
  await terminal.type('make x\n');
  await server.waitForRequest(1);
  await beginToSpeak(terminal);
  await terminal.waitForText(/^\s*then\s*$/m);
  server.release('question');
  await terminal.waitForText('touch x');
  await expect.poll(() => service.heard.every(speech => speech.hasEnded)).toBe(true);
  await letKeyboardRest();
  // Escape puts the question away, and the prompt that it covered shows both sentences that were
  // understood.
  terminal.press('escape');
  await terminal.waitForText(/> .*then tag it/);
});

test('what was understood before the line broke is kept', async () => {
  await startVoice('lumeri-task-realtime', { sentences: ['keep this', 'lost'], hangUpAfter: 1 });
  const terminal = await openTarn([], { env: installRecorder() });
  // This does not use `beginToSpeak`: the service hangs up after one sentence, so `listening…`
  // could be gone before it is seen.
  terminal.press('ctrl+s');
  await terminal.waitForText('may be incomplete');
  await terminal.waitForText(/> .*keep this/);
});
