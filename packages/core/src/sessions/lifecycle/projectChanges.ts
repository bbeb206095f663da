import { keepForWindow } from '../../config/sessionState.ts';

/** Gets the folder that the session has left. */
export type ProjectListener = (from: string) => unknown;

/**
 * For what a project brings along and only the front ends know, such as its settings. Called when the
 * session goes on in another project, before it works there. Gives a function that ends it.
 */
export function onProjectChanged(config: object, listener: ProjectListener): () => void {
  const listeners = listenersOf(config);
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export async function tellProjectChange(config: object, from: string): Promise<void> {
  for (const listener of [...listenersOf(config)]) await listener(from);
}

const listenersOf = keepForWindow(() => new Set<ProjectListener>());
