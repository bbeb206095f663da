/** Remembers for which project summary the user was asked whether to go on from it. */
import { mkdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { atomicWriteFile } from '@tarn-code/core/utils/files/atomicWrite';

export interface WelcomeBackState {
  lastChoice: 'restart';
  /** Tells for which summary that was said. */
  summaryFingerprint: string;
}

/** Nothing when there is no choice that could be read. */
export async function getWelcomeBackState(): Promise<WelcomeBackState | undefined> {
  try {
    const state: unknown = JSON.parse(await readFile(getWelcomeBackStatePath(), 'utf8'));
    if (typeof state !== 'object' || !state) return undefined;
    if (!('version' in state && 'lastChoice' in state && 'summaryFingerprint' in state)) {
      return undefined;
    }
    const { version, lastChoice, summaryFingerprint } = state;
    if (version !== 1 || lastChoice !== 'restart' || typeof summaryFingerprint !== 'string') {
      return undefined;
    }
    return { lastChoice, summaryFingerprint };
  } catch {
    return undefined;
  }
}

export async function saveWelcomeBackRestartChoice(summaryFingerprint: string): Promise<void> {
  const file = getWelcomeBackStatePath();
  await mkdir(path.dirname(file), { recursive: true });
  const state = { version: 1, lastChoice: 'restart', summaryFingerprint };
  await atomicWriteFile(file, JSON.stringify(state, null, 2));
}

function getWelcomeBackStatePath(): string {
  return path.join(new Storage(process.cwd()).getProjectDir(), 'welcome-back.json');
}
