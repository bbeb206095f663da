import { t } from '../../../i18n/translate.ts';
import { cpLen, stringWidth } from '../../../text/textWidth.ts';
import { makeVisible } from '../../../text/visibleText.ts';
import { toOneLine } from '../../components/shared/lineInput.ts';
import { cutAroundCursor } from './fieldView.ts';

/** The end of what is written for the prompt while a question hides it, and how to get back to that. */
export function describeTextAside(text: string, width: number): string {
  const line = makeVisible(toOneLine(text));
  const hint = `  (${t('Enter sends it, Esc returns to the question')})`;
  const room = width - stringWidth(SIGN) - stringWidth(hint);
  const { before } = cutAroundCursor(line, cpLen(line), Math.max(MIN_COLUMNS, room));
  return SIGN + before + hint;
}

const SIGN = '> ';
/** In a narrow terminal the hint is cut off before the words. */
const MIN_COLUMNS = 20;
