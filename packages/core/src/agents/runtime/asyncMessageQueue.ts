/** What waits for an agent, in the order in which it came. */
export class AsyncMessageQueue<Message> {
  private readonly messages: Message[] = [];
  private drained = false;

  get size(): number {
    return this.messages.length;
  }

  get isDrained(): boolean {
    return this.drained;
  }

  /** False when it would not be read any more. */
  enqueue(message: Message): boolean {
    if (this.drained) return false;
    this.messages.push(message);
    return true;
  }

  dequeue(): Message | null {
    return this.messages.shift() ?? null;
  }

  /** What waits is still served; nothing is added to it. */
  drain(): void {
    this.drained = true;
  }
}
