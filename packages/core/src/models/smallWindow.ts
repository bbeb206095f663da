import { getCurrentContextWindow } from './currentContextWindow.ts';

/**
 * Whether all that a session usually tells the model at its start would take half of the context. Then it
 * gets only what most work needs, and finds the rest by itself.
 */
export function hasSmallWindow(config: Parameters<typeof getCurrentContextWindow>[0]): boolean {
  return getCurrentContextWindow(config) < SMALL_WINDOW;
}

/** In tokens. Local servers often offer 16,384, so the limit lies well above that. */
export const SMALL_WINDOW = 20_000;
