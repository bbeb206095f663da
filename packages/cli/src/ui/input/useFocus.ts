import { useLayoutEffect, useState } from 'react';
import { useStdout } from '../renderer/elements.ts';
import { useFocusContext } from './KeypressProvider.tsx';

/**
 * Whether the user looks at this terminal, as far as it tells. Mount it once: it also asks for the
 * reports.
 */
export function useFocus(): boolean {
  const { stdout } = useStdout();
  const { subscribe, unsubscribe } = useFocusContext();
  const [isFocused, setIsFocused] = useState(true);

  useLayoutEffect(() => {
    subscribe(setIsFocused);
    stdout.write(REPORT_FOCUS);
    return () => {
      stdout.write(DONT_REPORT_FOCUS);
      unsubscribe(setIsFocused);
    };
  }, [stdout, subscribe, unsubscribe]);

  return isFocused;
}

const REPORT_FOCUS = '\x1b[?1004h';
const DONT_REPORT_FOCUS = '\x1b[?1004l';
