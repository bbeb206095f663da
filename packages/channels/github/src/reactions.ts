/*
 * Marks a GitHub comment with an "eyes" reaction while work on it runs, and takes the mark away
 * afterwards. `onPromptStart` and `onPromptEnd` return at once and leave the requests running, so
 * an end can come before GitHub has named the reaction. Two collections under the same key, made
 * of chat and message, settle that race: one holds the reactions in use, the other the ends that
 * came too early. Failed requests are logged and don't reach the caller.
 */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readMember } from '@tarn-code/core/utils/json/members';
import { githubApi, isOutOfReach } from './githubApi.ts';
import type { GithubClient } from './githubClient.ts';

interface GithubCommentReaction {
  owner: string;
  repo: string;
  commentId: number;
  /** Known once GitHub has confirmed it. */
  reactionId?: number;
}

/** "eyes" on the comment for which the agent works. Whatever becomes of them, the work goes on. */
export class Reactions {
  private readonly client: GithubClient;
  private readonly log: (text: string) => void;
  /**
   * An entry stands from the start of the work until its removal begins or the POST fails.
   */
  private readonly activeReactions = new Map<string, GithubCommentReaction>();
  /** The work had ended before GitHub had confirmed their reaction. */
  private readonly reactionsPendingRemoval = new Set<string>();

  constructor(client: GithubClient, log: (text: string) => void) {
    this.client = client;
    this.log = log;
  }

  onPromptStart(chatId: string, messageId = ''): void {
    const [owner, repo] = chatId.split('/');
    // The id goes into a URL path as a number, so it must be digits throughout. A missing id
    // becomes '' and fails here, which makes `clear` without a message do nothing.
    if (!/^\d+$/.test(messageId) || !owner || !repo) return;
    const key = makeKey(chatId, messageId);
    // The same comment is worked on again while its reaction stands or is being posted.
    // Withdrawing the noted removal keeps `add` from taking the mark away under the new work.
    if (this.activeReactions.has(key)) return void this.reactionsPendingRemoval.delete(key);
    const reaction = { owner, repo, commentId: Number(messageId) };
    this.activeReactions.set(key, reaction);
    void this.add(key, reaction);
  }

  onPromptEnd(chatId: string, messageId = ''): void {
    const key = makeKey(chatId, messageId);
    const reaction = this.activeReactions.get(key);
    if (!reaction) return;
    // Without an id there is nothing to delete yet, so `add` does the removal once the answer is
    // there.
    if (reaction.reactionId === undefined) this.reactionsPendingRemoval.add(key);
    else void this.removeReaction(key, reaction);
  }

  /** Those that a killed service has left. GitHub gives the one that is there when it is asked for another. */
  clear(chatId: string, messageId: string | undefined): void {
    // The end follows in the same tick, before a new POST can have been answered. The removal is
    // therefore noted, and `add` deletes the reaction as soon as its id is known.
    this.onPromptStart(chatId, messageId);
    this.onPromptEnd(chatId, messageId);
  }

  private async add(key: string, reaction: GithubCommentReaction): Promise<void> {
    const { commentId } = reaction;
    try {
      const create = () =>
        this.client.request(locate(reaction), { method: 'POST', body: { content: 'eyes' } });
      const { data } = await this.call(create, `acknowledgeComment(${commentId})`);
      const id = readMember(data, 'id');
      if (typeof id !== 'number') throw new Error('GitHub has not said which reaction it is.');
      reaction.reactionId = id;
      // No `await` stands between storing the id and this check. An end thus either came before
      // and is found here, or comes later and sees the id.
      if (this.reactionsPendingRemoval.delete(key)) await this.removeReaction(key, reaction);
    } catch (error) {
      this.activeReactions.delete(key);
      this.reactionsPendingRemoval.delete(key);
      this.log(`failed to acknowledge comment ${commentId}: ${getErrorMessage(error)}`);
    }
  }

  private async removeReaction(key: string, reaction: GithubCommentReaction): Promise<void> {
    const { commentId, reactionId } = reaction;
    if (reactionId === undefined) return;
    // Dropped before the request, so a start from now on posts a new reaction, and a failed DELETE
    // leaves no entry behind.
    this.activeReactions.delete(key);
    try {
      const path = `${locate(reaction)}/${reactionId}`;
      const remove = () => this.client.request(path, { method: 'DELETE' });
      await this.call(remove, `removeAcknowledgement(${commentId})`);
    } catch (error) {
      this.log(
        `failed to remove acknowledgement from comment ${commentId}: ${getErrorMessage(error)}`,
      );
    }
  }

  private call<Result>(request: () => Promise<Result>, label: string): Promise<Result> {
    return githubApi(request, label, { mayRepeat: error => !isOutOfReach(error), log: this.log });
  }
}

function makeKey(chatId: string, commentId: string): string {
  return `${chatId}|${commentId}`;
}

function locate({ owner, repo, commentId }: GithubCommentReaction): string {
  return `/repos/${owner}/${repo}/issues/comments/${commentId}/reactions`;
}
