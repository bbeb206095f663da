/*
 * Shows a line while the agent works: what it does, the time since the turn's prompt, and a button
 * to stop it. `WorkingLine` watches only whether work goes on and mounts `Work` for just that
 * long, so the stopping state and the clock begin anew with the next stretch of work. In a
 * subagent's session the button is left out.
 */
import { useEffect, useState } from 'preact/hooks';
import type { SessionView } from '../../daemonClient/session/sessionView.ts';
import { findParentSession } from '../../daemonClient/session/subagentSession.ts';
import { selectCurrentTool } from '../../daemonClient/transcript/indexes.ts';
import { t } from '../../i18n/translate.ts';
import { useWatched } from '../parts/useWatched.ts';
import { splitTitle } from './Call.tsx';
import { findOpenQuestions } from './turns.ts';

/** What the agent does just now, for how long, and the way to stop it. */
export function WorkingLine({ view }: { view: SessionView }) {
  const isWorking = useWatched(view, () => view.facts.isWorking);
  return isWorking ? <Work view={view} /> : null;
}

function Work({ view }: { view: SessionView }) {
  const doing = useWatched(view, () => describeWork(view));
  const [isStopping, setStopping] = useState(false);
  const stop = () => {
    setStopping(true);
    // After a successful cancel the button stays disabled until the work ends and the line goes.
    // Only a failed one makes it usable again.
    view.cancel().catch(() => setStopping(false));
  };
  return (
    <div class="working">
      <span class="pulse" aria-hidden="true" />
      <span class="doing">{doing}</span>
      <Duration since={findStart(view)} />
      {findParentSession(view.sessionId) === undefined && (
        <button type="button" onClick={stop} disabled={isStopping}>
          {isStopping ? t('Stopping…') : t('Stop')}
        </button>
      )}
    </div>
  );
}

function describeWork({ state }: SessionView): string {
  // The order ranks the states: an open question comes before a running tool, since nothing but
  // the user's answer is awaited then.
  if (findOpenQuestions(state.blocks).length > 0) return t('Waits for your answer');
  const call = selectCurrentTool(state);
  if (call) return splitTitle(call).filter(Boolean).join(' ');
  return state.blocks.at(-1)?.kind === 'assistant' ? t('Writing') : t('Thinking');
}

/** When the prompt of the turn was sent, by the clock of the daemon if it has told. */
function findStart({ state }: SessionView): number {
  // A message marked `midTurn` came while the turn was running. Counting from it would set the
  // clock back, so the search goes on to the prompt before it.
  const prompt = state.blocks.findLast(({ kind, meta }) => kind === 'user' && !meta?.['midTurn']);
  return prompt?.serverTimestamp ?? prompt?.clientReceivedAt ?? Date.now();
}

function Duration({ since }: { since: number }) {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1_000);
    return () => clearInterval(timer);
  }, []);
  // `since` may come from the daemon's clock. If that is ahead of the browser's, the difference is
  // negative and is held at 0.
  const seconds = Math.max(0, Math.floor((now - since) / 1_000));
  // 59 seconds give `59 s`, and 125 give `2 min 5 s`.
  const text = seconds < 60 ? `${seconds} s` : `${Math.floor(seconds / 60)} min ${seconds % 60} s`;
  return <time class="soft">{text}</time>;
}
