/** What the agent has said in its running turns. Only the last of it is an answer. */
export class ResponseTexts {
  private readonly bySession = new Map<string, Responses>();

  begin(sessionId: string): void {
    this.bySession.set(sessionId, { texts: [''], partStart: 0 });
  }

  add(sessionId: string, text: string, isNext: boolean): void {
    const { texts } = this.get(sessionId);
    if (isNext) texts.push(text);
    else texts.push((texts.pop() ?? '') + text);
  }

  /** A question follows. */
  endPart(sessionId: string): void {
    const responses = this.get(sessionId);
    responses.partStart = responses.texts.push('') - 1;
  }

  /**
   * The last response that isn't empty. `text` is all since the last question, and what the channel itself has put
   * before it stays there.
   */
  getLast(sessionId: string, text: string): string {
    const { texts, partStart } = this.get(sessionId);
    const last = texts.findLast(each => each.trim())?.trim();
    if (!last) return text;
    const said = texts.slice(partStart).join('').trim();
    const note = said && text.endsWith(said) ? text.slice(0, text.length - said.length) : '';
    return note + last;
  }

  end(sessionId: string): void {
    this.bySession.delete(sessionId);
  }

  private get(sessionId: string): Responses {
    return this.bySession.get(sessionId) ?? { texts: [''], partStart: 0 };
  }
}

interface Responses {
  texts: string[];
  /** The first one since the last question. */
  partStart: number;
}
