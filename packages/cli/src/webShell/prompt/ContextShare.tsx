/*
 * Watches the conversation's facts and draws the used part of the context as a whole percentage,
 * or nothing while that lies below the threshold.
 */
import { getContextShare } from '../../daemonClient/session/sessionFacts.ts';
import { t } from '../../i18n/translate.ts';
import type { OpenConversation } from '../conversation/openConversation.ts';
import { useWatched } from '../parts/useWatched.ts';

/** Tells how full the model's context is, once that is worth knowing. */
export function ContextShare({ conversation }: { conversation: OpenConversation }) {
  const percent = useWatched(conversation, () => {
    const share = conversation.view && getContextShare(conversation.view.facts);
    // Without a view or a known share this gives 0, which stays hidden. Rounding comes before the
    // comparison, so a share of 0.496 becomes 50 and is shown.
    return Math.round(100 * (share ?? 0));
  });
  if (percent < WORTH_KNOWING) return null;
  const text = t('{{percent}} % of the context is used', { percent: String(percent) });
  return (
    <span class="share" role="img" title={text} aria-label={text}>
      {percent} %
    </span>
  );
}

const WORTH_KNOWING = 50;
