/** What has been said, by the user or the model. */
export interface RealtimeTranscriptEntry {
  role: 'user' | 'assistant';
  text: string;
}

interface Utterance extends RealtimeTranscriptEntry {
  id: string;
  isFinished: boolean;
}

/**
 * Puts what was said in the order in which it was said: the text of a question often comes after that of
 * its answer.
 */
export class SpokenOrder {
  private readonly utterances: Utterance[] = [];

  begin(role: Utterance['role'], id: string): void {
    this.utterances.push({ role, id, text: '', isFinished: false });
  }

  append(id: string, text: string): void {
    const utterance = this.find(id);
    if (utterance && !utterance.isFinished) utterance.text += text;
  }

  /** Without a text, what has come in pieces counts: the model was interrupted there. */
  finish(id: string, text?: string): void {
    const utterance = this.find(id);
    if (!utterance || utterance.isFinished) return;
    utterance.text = text ?? utterance.text;
    utterance.isFinished = true;
  }

  /** All before the first one whose text is still to come. Three later ones prove that it never will. */
  take(): RealtimeTranscriptEntry[] {
    const { utterances } = this;
    const open = utterances.findIndex(({ isFinished }) => !isFinished);
    const waiting = utterances[open];
    if (!waiting) return this.release(utterances.length);
    if (utterances.slice(open + 1).filter(each => each.isFinished).length < 3) {
      return this.release(open);
    }
    waiting.isFinished = true;
    return this.take();
  }

  takeAll(): RealtimeTranscriptEntry[] {
    return this.release(this.utterances.length);
  }

  private release(count: number): RealtimeTranscriptEntry[] {
    return this.utterances
      .splice(0, count)
      .filter(({ text }) => text.trim() !== '')
      .map(({ role, text }) => ({ role, text: text.trim() }));
  }

  private find(id: string): Utterance | undefined {
    return this.utterances.findLast(utterance => utterance.id === id);
  }
}
