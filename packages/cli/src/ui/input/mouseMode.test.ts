/*
 * Follows one output through nested requests for mouse reports and checks the exact mode switches
 * written, along with the single `exit` listener that lives as long as an entry does.
 */
import { PassThrough } from 'node:stream';
import { takeWritten } from '@tarn-code/testkit/conditions/takeWritten';
import { expect, test } from 'vitest';
import {
  acquireMouseMode,
  disableAllMouseModes,
  releaseMouseMode,
  restoreMouseModes,
} from './mouseMode.ts';

test('the terminal reports what somebody wants to know, and no more', () => {
  const output = new PassThrough();
  const read = () => takeWritten(output).match(/\d+[hl]/g) ?? [];
  const listeners = process.listenerCount('exit');
  const off = (mode: number) => ['1006l', `${mode}l`];
  const on = (mode: number) => [`${mode}h`, '1006h'];

  acquireMouseMode(output, 'button');
  expect(read()).toEqual(on(1000));
  acquireMouseMode(output, 'button');
  expect(read()).toEqual([]);
  // `any` outranks the two `button` holders, so the old mode goes off before the new one comes on.
  acquireMouseMode(output, 'any');
  expect(read()).toEqual([...off(1000), ...on(1003)]);
  releaseMouseMode(output, 'any');
  expect(read()).toEqual([...off(1003), ...on(1000)]);
  // The counts survive this, which is how restoring finds `button` again.
  disableAllMouseModes();
  expect(read()).toEqual(off(1000));
  restoreMouseModes();
  expect(read()).toEqual(on(1000));
  expect(process.listenerCount('exit')).toBe(listeners + 1);
  releaseMouseMode(output, 'button');
  releaseMouseMode(output, 'button');
  // The second release removed the entry, so this one writes nothing.
  releaseMouseMode(output, 'button');
  expect(read()).toEqual(off(1000));
  expect(process.listenerCount('exit')).toBe(listeners);
});
