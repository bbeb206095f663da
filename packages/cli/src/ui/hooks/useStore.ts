import { useSyncExternalStore } from 'react';
import type { StateStore } from '../../utils/stateStore.ts';

/** Draws again with each change of the store. */
export function useStore<State>({
  subscribe,
  get,
}: Pick<StateStore<State>, 'subscribe' | 'get'>): State {
  return useSyncExternalStore(subscribe, get);
}
