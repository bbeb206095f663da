import { splitReply } from '@tarn-code/channel-base/replies/splitReply';
import type { CardWords } from './cardText.ts';

/** A card, as the platform takes it. */
export interface Card {
  schema: '2.0';
  config?: object;
  header?: object;
  body: { elements: object[] };
}

export interface CardOptions {
  title: string;
  text: string;
  words: CardWords;
  /** Below the text: how the work goes. */
  statusLabel?: string;
  /** What the stop button sends back. None without it. */
  stopValue?: object;
  collapsible?: boolean;
  collapsibleThreshold?: number;
}

export function buildOutputCard(options: CardOptions): Card {
  const { title, text, words, statusLabel, stopValue } = options;
  return {
    schema: '2.0',
    config: { update_multi: true },
    header: { title: makePlainText(title), template: 'blue' },
    body: {
      elements: [
        ...buildText(options),
        ...(text && statusLabel ? [{ tag: 'hr' }] : []),
        ...(statusLabel ? [makeMarkdown(`*${statusLabel}*`)] : []),
        ...(stopValue ? [makeButton({ label: words.stop, type: 'danger', value: stopValue })] : []),
      ],
    },
  };
}

/** Of a long text only the beginning is open. */
function buildText({ text, words, collapsible, collapsibleThreshold = 0 }: CardOptions): object[] {
  if (!text) return [];
  const isFolded = collapsible && text.length > collapsibleThreshold;
  if (!isFolded) return [makeMarkdown(text)];
  const [beginning = '', ...rest] = splitReply(text, { limit: collapsibleThreshold });
  const panel = {
    tag: 'collapsible_panel',
    expanded: false,
    header: { title: makePlainText(words.more) },
    elements: rest.map(makeMarkdown),
  };
  return [makeMarkdown(beginning), panel];
}

export interface ButtonOptions {
  label: string;
  type?: 'default' | 'primary' | 'danger';
  /** What a press sends back. */
  value: object;
  /** Sends the fields of the form around it, too. */
  isSubmit?: boolean;
}

export function makeButton({ label, type = 'default', value, isSubmit }: ButtonOptions): object {
  return {
    tag: 'button',
    text: makePlainText(label),
    type,
    behaviors: [{ type: 'callback', value }],
    ...(isSubmit && { name: 'submit', form_action_type: 'submit' }),
  };
}

export function makeMarkdown(content: string): object {
  return { tag: 'markdown', content };
}

export function makePlainText(content: string): object {
  return { tag: 'plain_text', content };
}
