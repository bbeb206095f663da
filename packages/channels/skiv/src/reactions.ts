/*
 * Puts one reaction on a message while the agent works on it and another when the work is done.
 * Starting and finishing return at once and only queue their platform calls, one chain of promises
 * for each message. A shutdown takes back the start reactions that are still shown and waits for
 * the queued calls.
 */
import { randomUUID } from 'node:crypto';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { messageKey } from './channelCursor.ts';
import type { MessagePlace } from './client/commandWords.ts';
import type { SkivClient } from './client/skivClient.ts';

export interface ReactionNames {
  /** While the agent works on the message. */
  start: string | undefined;
  /** Afterwards. */
  end: string | undefined;
}

/** Shows at a message how the work on it goes. What fails here is logged, and nothing waits for it. */
export class Reactions {
  private readonly client: Pick<SkivClient, 'addImReaction' | 'removeImReaction'>;
  private readonly names: ReactionNames;
  private readonly log: (text: string) => void;
  private readonly active = new Map<string, MessagePlace>();
  /** Changes of one message run in their order. */
  private readonly changes = new Map<string, Promise<void>>();

  constructor(
    client: Pick<SkivClient, 'addImReaction' | 'removeImReaction'>,
    names: ReactionNames,
    log: (text: string) => void,
  ) {
    this.client = client;
    this.names = names;
    this.log = log;
  }

  start(place: MessagePlace): void {
    this.active.set(messageKey(place), place);
    const { start } = this.names;
    // Without a configured name no call is made, but the message still counts as active.
    if (start)
      this.change(place, 'start reaction', id => this.client.addImReaction(place, start, id));
  }

  /** `isThrough`: the message has got all that it gets. */
  finish(place: MessagePlace, isThrough: boolean): void {
    // Needs no earlier start in this process: the channel also calls it at connect for answers
    // left over from a previous run.
    this.active.delete(messageKey(place));
    const { start, end } = this.names;
    if (start) {
      const remove = (id: string) => this.client.removeImReaction(place, start, id);
      this.change(place, 'start reaction removal', remove);
    }
    if (end && isThrough) {
      this.change(place, 'end reaction add', id => this.client.addImReaction(place, end, id));
    }
  }

  async removeAll(): Promise<void> {
    // False leaves out the end reaction, since the work was broken off.
    for (const place of [...this.active.values()]) this.finish(place, false);
    await Promise.all(this.changes.values());
  }

  private change(place: MessagePlace, what: string, run: (uuid: string) => Promise<unknown>): void {
    const key = messageKey(place);
    const earlier = this.changes.get(key) ?? Promise.resolve();
    // A failure is logged and swallowed here, so the chain goes on: if adding the start reaction
    // fails, its removal and the end reaction are still tried.
    const change = earlier
      .then(() => run(randomUUID()))
      .then(
        () => {},
        error => this.log(`${what} failed: ${getErrorMessage(error)}`),
      )
      .finally(() => {
        // Only the last change in the chain clears the entry. If an earlier one did, a later
        // change would no longer wait for those still queued.
        if (this.changes.get(key) === change) this.changes.delete(key);
      });
    this.changes.set(key, change);
  }
}
