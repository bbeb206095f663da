/*
 * Keeps one hidden sentence in a polite live region. Two effects write it: one when another
 * question comes to be the first open one, the other when the agent stops working. The later one
 * replaces what stood there.
 */
import { useEffect, useRef, useState } from 'preact/hooks';
import type { SessionView } from '../../daemonClient/session/sessionView.ts';
import { findFinalVisibleAssistantForPrompt } from '../../daemonClient/transcript/textStreams.ts';
import { t } from '../../i18n/translate.ts';
import { useWatched } from '../parts/useWatched.ts';
import { describeQuestion } from '../questions/describeQuestion.ts';
import { findOpenQuestions } from './turns.ts';

/** For who hears the page: one sentence for each answer, and each question. */
export function Announcer({ view }: { view: SessionView }) {
  const isWorking = useWatched(view, () => view.facts.isWorking);
  const question = useWatched(view, () => findOpenQuestions(view.blocks)[0]);
  const wasWorking = useRef(isWorking);
  const [text, setText] = useState('');
  useEffect(() => {
    if (question) setText(describeQuestion(question, view.workspaceCwd));
  }, [question, view]);
  useEffect(() => {
    // Speaks when work turns into rest, so a session that is already idle when it is opened stays
    // silent. The ref is set after the comparison, or the change could not be seen.
    if (wasWorking.current && !isWorking) setText(describeEnd(view));
    wasWorking.current = isWorking;
  }, [isWorking, view]);
  return (
    <p class="hidden" aria-live="polite">
      {text}
    </p>
  );
}

/** With the first sentence of the answer. Who wants more of it goes there. */
function describeEnd({ state }: SessionView): string {
  const promptId = state.blocks.findLast(({ kind }) => kind === 'user')?.promptId ?? '';
  const id = findFinalVisibleAssistantForPrompt(state, promptId);
  const answer = state.blocks[state.blockIndexById.get(id ?? '') ?? -1];
  const text = answer && 'text' in answer ? answer.text.replace(/[*_`#>]/g, '').trim() : '';
  // "Done. All pass." gives "Done.", while the dot in "v1.2" ends nothing, as no space follows.
  // Without an end in reach, the first 200 characters are taken.
  const sentence = /^[\s\S]{1,200}?(?:[.!?:](?=\s|$)|\n|$)/.exec(text)?.[0] ?? text.slice(0, 200);
  return `${t('The agent has finished.')} ${sentence}`.trim();
}
