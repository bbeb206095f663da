import { t } from '../../../i18n/translate.ts';
import { cpLen, stringWidth } from '../../../text/textWidth.ts';
import { makeVisible } from '../../../text/visibleText.ts';
import { toOneLine } from '../../components/shared/lineInput.ts';
import { type QueuedSubmission, toText } from '../../prompt/promptQueue.ts';
import { cutAroundCursor } from './fieldView.ts';

/** The end of what is written for the prompt while a question hides it, and how to get back to that. */
export function describeTextAside(text: string, width: number): string {
  const line = makeVisible(toOneLine(text));
  const hint = `  (${t('Enter sends it, Esc returns to the question')})`;
  const room = width - stringWidth(SIGN) - stringWidth(hint);
  const { before } = cutAroundCursor(line, cpLen(line), Math.max(MIN_COLUMNS, room));
  return SIGN + before + hint;
}

/** What was sent while a question stood there: without a word it would seem to be lost. */
export function describeWaitingPrompt([first]: readonly QueuedSubmission[]): string | undefined {
  if (!first) return undefined;
  const typed = toText([{ ...first, text: first.submittedPrompt ?? first.text }]);
  const text = makeVisible(toOneLine(typed));
  return t('Waits for your answer: {{text}}', { text });
}

const SIGN = '> ';
/** In a narrow terminal the hint is cut off before the words. */
const MIN_COLUMNS = 20;
