import { useCallback, useEffect, useState } from 'preact/hooks';

export interface Loaded<Value> {
  /** The last one that came, also while the next is on its way. */
  value: Value | undefined;
  failure: unknown;
  reload: () => void;
}

/** Asks the daemon for something, and again when `load` is another function or when `refreshMs` have passed. */
export function useLoaded<Value>(load: () => Promise<Value>, refreshMs?: number): Loaded<Value> {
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
  useEffect(() => {
    if (refreshMs === undefined) return;
    const timer = setInterval(() => document.hidden || reload(), refreshMs);
    return () => clearInterval(timer);
  }, [reload, refreshMs]);
  return { value: state.value, failure: state.failure, reload };
}
