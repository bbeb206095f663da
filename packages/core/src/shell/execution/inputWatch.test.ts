import { expect, test, vi } from 'vitest';
import { InputWatch, judgeLook } from './inputWatch.ts';

const idle = { takesEachKey: false, isReading: false };
const raw = { takesEachKey: true, isReading: false };
const reading = { takesEachKey: false, isReading: true };

test.each([
  ['Overwrite a.txt? [y/N]', idle, 'answer'],
  ['Proceed (Y/n)?', idle, 'answer'],
  ["Password for 'https://git.example.org':", idle, 'answer'],
  ['Are you sure you want to continue connecting (yes/no/[fingerprint])?', idle, 'answer'],
  ['Enter a name:', idle, 'answer'],
  ['? Select a framework', idle, 'answer'],
  ['Press any key to continue . . .', idle, 'answer'],
  ['3 files found. Please choose one >', idle, 'answer'],
  ['package name: (odds) ', raw, 'answer'],
  ['Your age', reading, 'answer'],
  ['>>> ', raw, 'lines'],
  ['postgres=# ', raw, 'lines'],
  ['me@host:~/work$ ', raw, 'lines'],
  ['(Pdb) ', raw, 'lines'],
  ['', reading, 'lines'],
  // The client of a container takes each key while the program in there works.
  ['', raw, undefined],
  ['Building the wheel (setup.py)', raw, undefined],
  ['====>', raw, undefined],
  ['>>>', idle, undefined],
  ['', idle, undefined],
  ['Compiling [3/10]', idle, undefined],
  ['Building the image (this takes a while)', idle, undefined],
  ['Uploading:', idle, undefined],
  ['42%', idle, undefined],
  ['Type checking...', idle, undefined],
  ['Checking type definitions', idle, undefined],
  ['Running select queries', idle, undefined],
  ['Building the press release', idle, undefined],
  ['Compiling <stdin>', raw, undefined],
])('%j, %j: %s', (line, use, kind) => {
  expect(judgeLook({ ...use, line, isFullScreen: false })?.kind).toBe(kind);
});

test('what fills the screen waits for keys only if it takes them', () => {
  expect(judgeLook({ ...raw, line: 'a', isFullScreen: true })?.kind).toBe('keys');
  expect(judgeLook({ ...idle, line: 'a', isFullScreen: true })).toBeUndefined();
});

test('a program waits when it is calm, and the user has not begun to type', async () => {
  vi.useFakeTimers();
  try {
    const watch = (line: string, isFullScreen: boolean) => {
      const told = vi.fn();
      const readScreen = () => ({ line, isFullScreen });
      const readUse = () => Promise.resolve(raw);
      return { told, watch: new InputWatch({ readScreen, readUse }, told) };
    };
    const question = watch('Go on?', false);
    const answered = watch('Go on?', false);
    const shell = watch('>', false);
    const busyScreen = watch('', true);
    const calmScreen = watch('', true);
    answered.watch.stop();
    for (let time = 0; time < 27_000; time += 50) {
      busyScreen.watch.outputCame();
      if (time % 1_500 === 0) calmScreen.watch.outputCame();
      await vi.advanceTimersByTimeAsync(50);
      if (time === 6_000) expect(shell.told).toHaveBeenCalledWith({ kind: 'lines', prompt: '>' });
    }
    expect(question.told).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(3_000);
    expect(question.told).toHaveBeenCalledExactlyOnceWith({ kind: 'answer', question: 'Go on?' });
    expect(answered.told).not.toHaveBeenCalled();
    expect(busyScreen.told).not.toHaveBeenCalled();
    expect(calmScreen.told).toHaveBeenCalledExactlyOnceWith({ kind: 'keys' });
  } finally {
    vi.useRealTimers();
  }
});
