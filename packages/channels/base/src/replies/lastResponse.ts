/**
 * Finds the answer among all that the agent says in a turn, for platforms on which each message stays for good and
 * is read by many: "Let me look at the tests" is none.
 */
export class LastResponse {
  /** By the session. */
  private readonly said = new Map<string, SaidInTurn>();

  add(sessionId: string, text: string, isNext: boolean): void {
    const { before = '', responses = [] } = this.said.get(sessionId) ?? {};
    const last = (isNext ? undefined : responses.pop()) ?? '';
    this.said.set(sessionId, { before, responses: [...responses, last + text] });
  }

  /** A question of the agent follows. */
  endPart(sessionId: string): void {
    this.said.set(sessionId, { before: this.take(sessionId, ''), responses: [] });
  }

  /**
   * Ends the turn, and gives the last response that says anything. `text` is all that was said since the last
   * question: it may begin with a note of the channel, or be one.
   */
  take(sessionId: string, text: string): string {
    const { before = '', responses = [] } = this.said.get(sessionId) ?? {};
    this.said.delete(sessionId);
    const whole = responses.join('').trim();
    const last = responses.findLast(response => response.trim())?.trim();
    if (last === undefined) return [before, text].filter(Boolean).join('\n\n');
    const note = text.endsWith(whole) ? text.slice(0, text.length - whole.length) : '';
    return note + last;
  }
}

interface SaidInTurn {
  /** The last response before a question. It counts when nothing follows. */
  before: string;
  responses: string[];
}
