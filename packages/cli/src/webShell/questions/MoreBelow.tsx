import { useLayoutEffect, useState } from 'preact/hooks';
import { t } from '../../i18n/translate.ts';
import type { Reading } from '../../text/reading.ts';

interface Props {
  matter: { current: HTMLElement | null };
  reading: Reading;
}

/**
 * Says that a question is longer than what is seen of it. Many machines hide the scrollbar, and the last line of a
 * command may be the dangerous one.
 */
export function MoreBelow({ matter, reading }: Props) {
  const [hasMore, setHasMore] = useState(false);
  useLayoutEffect(() => {
    const element = matter.current;
    if (!element) return;
    const check = () => {
      const { scrollHeight, scrollTop, clientHeight, clientWidth } = element;
      const length = scrollHeight - HIDDEN_PIXELS;
      const end = scrollTop + clientHeight;
      setHasMore(end < length);
      const showFrom = (top: number) => element.scrollTo({ top: top - KEPT_PIXELS });
      const layout = `${clientWidth} ${scrollHeight}`;
      reading.noteShown({ layout, length, start: scrollTop, end, showFrom });
    };
    // Colours and pictures that come later change its height.
    const observer = new ResizeObserver(check);
    for (const each of [element, ...element.children]) observer.observe(each);
    element.addEventListener('scroll', check, { passive: true });
    return () => {
      observer.disconnect();
      element.removeEventListener('scroll', check);
    };
  }, [matter, reading]);
  const scroll = () => {
    const { current: element } = matter;
    element?.scrollBy({ top: element.clientHeight - KEPT_PIXELS });
  };
  return hasMore ? (
    <button type="button" class="quiet more" onClick={scroll}>
      {t('There is more below')}
    </button>
  ) : null;
}

/** Less than that is the padding under the last line. */
const HIDDEN_PIXELS = 8;
/** The last line stays in sight, as the first one. */
const KEPT_PIXELS = 24;
