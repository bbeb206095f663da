/*
 * Feeds the printed output of fake script programs to `readImage` and compares the decoded bytes.
 * The platform is passed in, so the macOS and Windows cases both run on either Linux or macOS.
 */
import { createFakePrograms } from '@tarn-code/testkit/programs/createFakePrograms';
import { expect, onTestFinished, test, vi } from 'vitest';
import { getSystemClipboard } from './systemClipboard.ts';

/**
 * Encoded as UTF-8, the first character becomes two bytes, so the hex is C289504E47.
 */
const PICTURE = Buffer.from('\x89PNG');

test.skipIf(process.platform === 'win32').each([
  ['darwin', 'osascript', `«data PNGf${PICTURE.toString('hex').toUpperCase()}»\n`, PICTURE],
  ['darwin', 'osascript', '', undefined],
  ['win32', 'powershell.exe', `${PICTURE.toString('base64')}\r\n`, PICTURE],
  ['win32', 'powershell.exe', '\r\n', undefined],
] as const)(
  '%s: what %s prints becomes the picture',
  async (platform, program, stdout, picture) => {
    const programs = createFakePrograms();
    onTestFinished(() => {
      vi.unstubAllEnvs();
      programs.remove();
    });
    programs.add(program, { stdout });
    vi.stubEnv('PATH', programs.path);
    expect(await getSystemClipboard(platform)?.readImage()).toEqual(picture);
  },
);
