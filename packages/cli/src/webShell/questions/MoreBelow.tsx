import { useLayoutEffect, useState } from 'preact/hooks';
import { t } from '../../i18n/translate.ts';

/**
 * Says that a question is longer than what is seen of it. Many machines hide the scrollbar, and the last line of a
 * command may be the dangerous one.
 */
export function MoreBelow({ matter }: { matter: { current: HTMLElement | null } }) {
  const [hasMore, setHasMore] = useState(false);
  useLayoutEffect(() => {
    const element = matter.current;
    if (!element) return;
    const check = () => {
      const { scrollHeight, scrollTop, clientHeight } = element;
      setHasMore(scrollHeight - scrollTop - clientHeight > HIDDEN_PIXELS);
    };
    // Colours and pictures that come later change its height.
    const observer = new ResizeObserver(check);
    for (const each of [element, ...element.children]) observer.observe(each);
    element.addEventListener('scroll', check, { passive: true });
    return () => {
      observer.disconnect();
      element.removeEventListener('scroll', check);
    };
  }, [matter]);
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
