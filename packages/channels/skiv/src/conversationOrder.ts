/**
 * Hands the requests of a conversation over in their order. `/cancel` is about the message before it, so it waits until
 * the agent has begun with that one. What stands behind a running turn can't begin, and holds up nothing.
 */
export class ConversationOrder {
  private readonly lanes = new Map<string, Lane>();

  add(laneKey: string, key: string, handOver: () => void): void {
    const lane = this.lanes.get(laneKey) ?? { waiting: [], begun: new Set(), handed: new Set() };
    this.lanes.set(laneKey, lane);
    lane.waiting.push({ key, handOver });
    this.advance(laneKey, lane);
  }

  noteStart(laneKey: string, key: string): void {
    const lane = this.lanes.get(laneKey);
    if (!lane?.handed.delete(key)) return;
    lane.begun.add(key);
    this.advance(laneKey, lane);
  }

  /** It was answered, refused or has failed. */
  noteEnd(laneKey: string, key: string): void {
    const lane = this.lanes.get(laneKey);
    if (!lane) return;
    lane.handed.delete(key);
    lane.begun.delete(key);
    this.advance(laneKey, lane);
  }

  private advance(laneKey: string, lane: Lane): void {
    while (lane.handed.size === 0 || lane.begun.size > 0) {
      const next = lane.waiting.shift();
      if (!next) break;
      lane.handed.add(next.key);
      next.handOver();
    }
    if (lane.handed.size + lane.begun.size + lane.waiting.length === 0) this.lanes.delete(laneKey);
  }
}

interface Lane {
  waiting: Array<{ key: string; handOver: () => void }>;
  /** Handed over, and neither begun nor ended. */
  handed: Set<string>;
  begun: Set<string>;
}
