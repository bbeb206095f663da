/**
 * A value that code outside React may read and change at any moment, and that components follow with
 * `useSyncExternalStore(store.subscribe, store.get)`. Callbacks of a long turn never see an old one.
 */
export class StateStore<State> {
  private state: State;
  private readonly listeners = new Set<() => void>();

  constructor(initial: State) {
    this.state = initial;
  }

  readonly get = (): State => this.state;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  set(state: State): void {
    if (Object.is(state, this.state)) return;
    this.state = state;
    for (const listener of [...this.listeners]) listener();
  }
}
