/*
 * Holds the update state of each extension and the number of running checks as an immutable value,
 * changed through a pure reducer.
 */
import type { ExtensionUpdateState } from '@tarn-code/core/extensions/install/updateExtensions';

export interface ExtensionUpdates {
  /** By the name of the extension. */
  states: ReadonlyMap<string, ExtensionUpdateState>;
  batchChecksInProgress: number;
}

export const NO_UPDATES: ExtensionUpdates = { states: new Map(), batchChecksInProgress: 0 };

export type ExtensionUpdateAction =
  | { type: 'SET_STATE'; name: string; state: ExtensionUpdateState }
  | { type: 'BATCH_CHECK_START' | 'BATCH_CHECK_END' };

/** The same object comes back when nothing has changed. */
export function extensionUpdatesReducer(
  updates: ExtensionUpdates,
  action: ExtensionUpdateAction,
): ExtensionUpdates {
  if (action.type === 'SET_STATE') {
    if (updates.states.get(action.name) === action.state) return updates;
    // The map is copied because the old one may still be in use by a render, and NO_UPDATES is
    // shared.
    return { ...updates, states: new Map(updates.states).set(action.name, action.state) };
  }
  // A counter rather than a flag, so checks may overlap: 0, 1, 2, then 1 while one still runs.
  // Each start needs its end.
  const step = action.type === 'BATCH_CHECK_START' ? 1 : -1;
  return { ...updates, batchChecksInProgress: updates.batchChecksInProgress + step };
}
