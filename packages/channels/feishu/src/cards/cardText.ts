import { findCodeRanges, isInCode } from '@tarn-code/channel-base/text/codeRanges';
import { MAX_CARD_BYTES, MAX_CARD_CHARS } from '../platform.ts';
import { countFences } from './tables.ts';

/** Words of the cards, in the languages of channels. */
export const CARD_WORDS = {
  en: {
    working: 'Working…',
    stop: 'Stop',
    stopped: 'Stopped',
    failed: 'It has failed',
    earlierCut: '(The beginning is left out while the answer grows)',
    more: 'Show the rest',
    table: '(table)',
    submit: 'Send',
    cancel: 'Cancel',
    choose: 'Choose',
    ownWords: 'Or in your own words',
    unanswered: 'Please answer each question.',
    onlyOther: 'Only the member who was asked can answer this.',
    onlyStarter: 'Only the member who wrote the message can stop this.',
    ended: 'This question has already ended.',
    states: { submitted: 'Answered', cancelled: 'Cancelled', expired: 'Expired' },
    undelivered: 'The question could not be shown, so the request was cancelled. Please try again.',
  },
  zh: {
    working: '处理中…',
    stop: '停止',
    stopped: '已停止',
    failed: '执行失败',
    earlierCut: '(内容过长，已截断早期内容)',
    more: '展开全文',
    table: '(表格)',
    submit: '提交',
    cancel: '取消',
    choose: '请选择',
    ownWords: '或输入你的回答',
    unanswered: '请回答所有问题。',
    onlyOther: '只有被提问的成员可以回答。',
    onlyStarter: '只有发起人可以停止。',
    ended: '该问题已结束。',
    states: { submitted: '已提交', cancelled: '已取消', expired: '已过期' },
    undelivered: '互动问题卡片投递失败，该请求已取消，请重试。',
  },
} as const;

export type CardWords = (typeof CARD_WORDS)['en' | 'zh'];

/** Keeps the end of a growing text, which is what its reader follows. */
export function truncateCardText(text: string, notice: string, reserve = 0): string {
  if (measureCardText(text) + reserve <= MAX_CARD_CHARS) return text;
  const marker = `\n\n_${notice}_`;
  const whole = text.endsWith(marker) ? text.slice(0, -marker.length) : text;
  const kept = MAX_CARD_CHARS - marker.length - FENCE.length - reserve;
  const density = measureCardText(whole.slice(-kept)) / Math.min(whole.length, kept);
  // Never in the middle of a character.
  const tail = whole.slice(-Math.floor(kept / density)).replace(/^[\udc00-\udfff]/, '');
  return (countFences(tail) % 2 === 1 ? FENCE : '') + tail + marker;
}

/** In characters. Those that take more bytes count for more: the platform limits both. */
export function measureCardText(text: string): number {
  return Math.max(
    text.length,
    Math.ceil((Buffer.byteLength(text) * MAX_CARD_CHARS) / MAX_CARD_BYTES),
  );
}

/** What the agent writes, as cards read Markdown. One with a picture of the web is refused, so that is a link. */
export function toCardMarkdown(text: string): string {
  const ranges = text.includes('![') ? findCodeRanges(text) : [];
  const linked = text.replace(/!(?=\[[^\]\n]{0,1000}\]\()/g, (sign, index: number) =>
    isInCode(ranges, index) ? sign : '',
  );
  return disarmMentions(linked);
}

/** Nobody is called by the words of the agent, who may have been talked into them. */
export function disarmMentions(text: string): string {
  return text.replace(/<(?=\/?at[\s>])/gi, '<\u200b');
}

/** Words that are no Markdown. */
export function escapeCardMarkdown(text: string): string {
  return text.replace(/[\\`*_~[\]<>#|]/g, character => `&#${character.charCodeAt(0)};`);
}

/** "3 + 1": the fence and the end of its line. */
const FENCE = '```\n';
