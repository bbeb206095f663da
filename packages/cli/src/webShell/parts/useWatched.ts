import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import type { Watched } from './changes.ts';

/** Draws anew when what `read` gives is no longer the same. */
export function useWatched<Value>(source: Watched | undefined, read: () => Value): Value {
  const [, redraw] = useState<object>();
  const value = read();
  const drawn = useRef({ value, read });
  drawn.current = { value, read };
  useLayoutEffect(() => {
    const look = () => {
      const { value: last, read: readNow } = drawn.current;
      if (!Object.is(last, readNow())) redraw({});
    };
    // It may have changed between the drawing and this moment.
    look();
    return source?.onChange(look);
  }, [source]);
  return value;
}
