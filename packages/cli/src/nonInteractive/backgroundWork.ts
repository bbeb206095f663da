import { setTimeout as delay } from 'node:timers/promises';
import type { Config } from '@tarn-code/core/config/config';
import type { PartUnion } from '@tarn-code/core/engine/content/contentTypes';
import { wrapSystemReminder } from '@tarn-code/core/engine/content/systemReminderTags';

/**
 * Adds to the conversation which commands have ended in the background. Nobody waits for them: some,
 * such as servers, never end.
 */
export function tellFinishedShells(
  config: Pick<Config, 'getBackgroundShellRegistry' | 'getLlmClient'>,
): void {
  const shells = config.getBackgroundShellRegistry();
  // Who begins to listen is told at once what has ended meanwhile.
  shells?.setNotificationCallback((_displayText, modelText) =>
    config.getLlmClient()?.addReminder(wrapSystemReminder(modelText)),
  );
  shells?.setNotificationCallback(undefined);
}

/** A prompt that nobody typed, such as the notice that a task has ended. */
export interface BackgroundPrompt {
  content: PartUnion;
  displayText?: string;
}

/** Work that goes on beside the conversation and may have more to say before a run can end. */
export interface BackgroundWork {
  /** Whether something still runs or waits to be told. */
  hasPending(): boolean;
  /** Hands out what is ready to be told. Never waits. */
  next(): BackgroundPrompt | undefined;
}

/** Adds work to a session and gives a function that takes it back. */
export function registerBackgroundWork(session: object, work: BackgroundWork): () => void {
  const list = worksOf.get(session) ?? new Set();
  worksOf.set(session, list.add(work));
  return () => list.delete(work);
}

/** Waits for the next prompt. Nothing when no work is left that could bring one. */
export async function nextBackgroundPrompt(
  session: object,
  signal: AbortSignal,
): Promise<BackgroundPrompt | undefined> {
  const works = worksOf.get(session) ?? new Set();
  while (!signal.aborted) {
    for (const work of works) {
      const prompt = work.next();
      if (prompt) return prompt;
    }
    if (![...works].some(work => work.hasPending())) return undefined;
    await delay(POLL_MS, undefined, { signal }).catch(() => {});
  }
  return undefined;
}

const POLL_MS = 100;
const worksOf = new WeakMap<object, Set<BackgroundWork>>();
