import { useMemo, useState } from 'preact/hooks';
import type { OpenConversation } from '../conversation/openConversation.ts';

/** What was half typed. It outlives a reload, but not the tab, and each session has its own. */
export function useDraft(conversation: OpenConversation): Draft {
  const [, redraw] = useState({});
  return useMemo(() => new Draft(conversation, () => redraw({})), [conversation]);
}

class Draft {
  text: string;
  /** Sent, and not answered yet: a reload must not lose it. */
  private sent = '';
  private key: string;
  private readonly conversation: OpenConversation;
  private readonly onChange: () => void;

  constructor(conversation: OpenConversation, onChange: () => void) {
    this.conversation = conversation;
    this.onChange = onChange;
    this.key = keyOf(conversation);
    this.text = sessionStorage.getItem(this.key) ?? '';
  }

  change(text: string): void {
    this.text = text;
    this.save();
    this.onChange();
  }

  /** Takes the text out of the box. */
  send(): string {
    this.sent = this.text.trim();
    this.change('');
    return this.sent;
  }

  noteArrived(): void {
    this.sent = '';
    this.save();
  }

  /** What was typed meanwhile stands behind it. */
  takeBack(sent: string): void {
    this.sent = '';
    this.change([sent, this.text].filter(Boolean).join('\n\n'));
  }

  private save(): void {
    const text = [this.sent, this.text].filter(Boolean).join('\n\n');
    // A new conversation gets its id with the first prompt.
    const key = keyOf(this.conversation);
    if (key !== this.key || !text) sessionStorage.removeItem(this.key);
    this.key = key;
    try {
      if (text) sessionStorage.setItem(key, text);
    } catch {
      // Too long to be kept. It still stands in the box.
    }
  }
}

function keyOf({ sessionId = 'new' }: OpenConversation): string {
  return `tarn-draft-${sessionId}`;
}
