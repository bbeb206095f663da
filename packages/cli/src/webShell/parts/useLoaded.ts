import { useCallback, useEffect, useState } from 'preact/hooks';

export interface Loaded<Value> {
  /** The last one that came, also while the next is on its way. */
  value: Value | undefined;
  failure: unknown;
  reload: () => void;
}

/** Asks the daemon for something, and again when `load` is another function. */
export function useLoaded<Value>(load: () => Promise<Value>): Loaded<Value> {
  const [state, setState] = useState<{ value?: Value; failure?: unknown }>({});
  const [count, setCount] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the count asks for another try.
  useEffect(() => {
    let isCurrent = true;
    load().then(
      value => isCurrent && setState({ value }),
      failure => isCurrent && setState(({ value }) => ({ ...(value && { value }), failure })),
    );
    return () => {
      isCurrent = false;
    };
  }, [load, count]);
  const reload = useCallback(() => setCount(last => last + 1), []);
  return { value: state.value, failure: state.failure, reload };
}
