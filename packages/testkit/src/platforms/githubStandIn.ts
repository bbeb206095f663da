/*
 * Plays the GitHub API for one bot account, with threads, comments and notifications in memory.
 * Tests write with `open`, `say` or `requestReview`, which also notify, and the bot finds this by
 * polling `answer`. There a request passes the outage, the token, the arranged troubles and the
 * interruption before `run` does the work and `send` cuts lists into pages. All stamps come from
 * one clock that moves on by at least a second each time. Requests and notifications wake
 * `changes`, so that waiting tests look again.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { text as readAll } from 'node:stream/consumers';
import { Changes } from '../conditions/changes.ts';
import { answerJson, type Trouble, Troubles } from './troubles.ts';

/** Of an issue or a pull request. */
export interface GithubComment {
  id: number;
  /** Under which number it stands. */
  thread: number;
  author: string;
  body: string;
  created_at: string;
  /** The ids of its "eyes" that are there now. */
  eyes: number[];
}

export interface GithubThreadFacts {
  author?: string;
  title?: string;
  body?: string;
  repository?: string;
  isPullRequest?: boolean;
}

/**
 * `number` is one more than its index in `threads`; `get` relies on this, so threads must not be
 * removed or reordered.
 */
interface Thread extends Required<GithubThreadFacts> {
  number: number;
  created_at: string;
  events: object[];
}

interface Interruption {
  call: string;
  when: 'before' | 'after';
  action: () => void;
}

interface Notification {
  id: string;
  reason: string;
  updated_at: string;
  subject: { url: string };
}

/** GitHub as the account of one bot sees it. Tests write below its issues and read what it has answered. */
export class GithubStandIn {
  readonly token = 'gho_test_token_of_the_bot';
  readonly botUsername = 'tarn-bot';
  readonly comments: GithubComment[] = [];
  /** "GET /user" */
  readonly requests: string[] = [];
  /** How long a program has to wait between two polls. */
  pollSeconds = 0.1;
  /** Nothing works. */
  isAway = false;
  private readonly threads: Thread[] = [];
  /**
   * One for each thread, by its number: a newer one replaces the older but keeps its place in the
   * list.
   */
  private readonly notifications = new Map<string, Notification>();
  private readonly troubles = new Troubles();
  private readonly changes = new Changes();
  /**
   * Only one can be waiting; setting another replaces it.
   */
  private interruption: Interruption | undefined;
  /**
   * A mark that the bot sends back, compared as text and not as a time.
   */
  private lastModified = 'never';
  private time = Date.now();
  /**
   * Source of the ids of comments, events and reactions, and of `lastModified`. The first one
   * given is 1001.
   */
  private count = 1_000;

  /** Gives its number. GitHub tells of it at once, unless it has other things to do. */
  open(facts: GithubThreadFacts = {}, reason: string | undefined = 'mention'): number {
    const number = this.threads.length + 1;
    const thread = {
      author: 'ann',
      title: 'It fails',
      body: '',
      repository: 'acme/app',
      isPullRequest: false,
      ...facts,
      number,
      created_at: this.tick(),
      events: [],
    };
    this.threads.push(thread);
    if (reason) this.notify(number, reason);
    return number;
  }

  /** Gives its id. */
  say(
    thread: number,
    author: string,
    body: string,
    reason: string | undefined = 'mention',
  ): number {
    // The comment is there before the bot is told of it, and its stamp is at least one second
    // earlier than that of the notification.
    const id = this.add(thread, author, body).id;
    if (reason) this.notify(thread, reason);
    return id;
  }

  requestReview(thread: number, by: string): void {
    const event = {
      id: ++this.count,
      event: 'review_requested',
      created_at: this.tick(),
      requested_reviewer: { login: this.botUsername },
      review_requester: { login: by },
    };
    this.get(thread)?.events.push(event);
    this.notify(thread, 'review_requested');
  }

  /** By `at`, one can come late. */
  notify(thread: number, reason = 'mention', at = this.tick()): void {
    const found = this.get(thread);
    // Pull request 3 in acme/app is told of as /repos/acme/app/pulls/3, while `run` serves threads
    // of both kinds under /issues/3.
    const kind = found?.isPullRequest ? 'pulls' : 'issues';
    const url = `https://${GITHUB_API_HOST}/repos/${found?.repository}/${kind}/${thread}`;
    const id = `${thread}`;
    this.notifications.set(id, { id, reason, updated_at: at, subject: { url } });
    // New at every notification, whatever `at` says, so one that comes late still ends the 304
    // answers. A count of 1001 gives 00:16:41 on the first day of 1970.
    this.lastModified = new Date(++this.count * 1_000).toUTCString();
    this.changes.changed();
  }

  /** "cut" does what was asked for and drops the line. Calls are named by their method and last word: "POST comments". */
  troubleNext(call: string, trouble: Trouble): void {
    this.troubles.add(call, trouble);
  }

  /** Right before or behind the next such call, whose caller hears nothing more. */
  interruptNext(call: string, when: 'before' | 'after', action: () => void): void {
    this.interruption = { call, when, action };
  }

  /** What the bot has written. */
  get answers(): GithubComment[] {
    return this.comments.filter(({ author }) => author === this.botUsername);
  }

  /**
   * Counts from 1 over all threads together: 2 waits for the bot's second comment, wherever it
   * stands.
   */
  waitForAnswer(count: number): Promise<GithubComment> {
    return this.waitFor(() => this.answers[count - 1]);
  }

  waitFor<Value>(condition: () => Value | undefined | false): Promise<Value> {
    const describe = () => `There are ${JSON.stringify(this.comments, null, 1)}`;
    return this.changes.until(condition, { limitMs: 60_000, describe });
  }

  async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method = '', headers } = request;
    const url = new URL(request.url ?? '', `https://${GITHUB_API_HOST}`);
    // Noted before anything can refuse the request, so polls during an outage or with a wrong
    // token are listed too.
    this.requests.push(`${method} ${url.pathname}`);
    this.changes.changed();
    // The time of the last happening and not the real one: stamps can run ahead of the real clock,
    // and a bot that takes its next `since` from this header must stay in step with them.
    response.setHeader('Date', new Date(this.time).toUTCString());
    response.setHeader('X-Poll-Interval', `${this.pollSeconds}`);
    const body = JSON.parse((await readAll(request)) || '{}');
    if (this.isAway) return answerJson(response, 502, {});
    if (headers.authorization !== `Bearer ${this.token}`) {
      return answerJson(response, 401, { message: 'Bad credentials' });
    }
    // The last word of the path, with numbers behind it left out: a POST to
    // /repos/acme/app/issues/3/comments is "POST comments", and a DELETE of .../reactions/1005 is
    // "DELETE reactions".
    const call = `${method} ${/[a-z]+(?=[/\d]*$)/.exec(url.pathname)}`;
    const trouble = this.troubles.meet(call, response);
    if (trouble === 'answered') return;
    const interruption = this.interruption?.call === call ? this.interruption : undefined;
    if (interruption) {
      // Cleared before the action runs, so the action can arrange the next interruption.
      this.interruption = undefined;
      // With "before" the request is never carried out; with "after" its effect stands. The
      // connection is dropped in both cases.
      if (interruption.when === 'after') this.run(method, url, body);
      interruption.action();
      response.destroy();
      return;
    }
    if (url.pathname === '/notifications') {
      response.setHeader('Last-Modified', this.lastModified);
      // The same mark means that there was no notification since the last poll, so the list is not
      // sent.
      const isKnown = headers['if-modified-since'] === this.lastModified;
      if (isKnown) return void response.writeHead(304).end();
    }
    const result = this.run(method, url, body);
    // The requests woke the waiting tests once on arrival; this shows them what the call has
    // changed.
    this.changes.changed();
    if (trouble === 'cut') response.destroy();
    else if (result === undefined) answerJson(response, 404, { message: 'Not Found' });
    else this.send(response, url, result);
  }

  private run(
    method: string,
    { pathname, searchParams }: URL,
    { body = '' }: { body?: string },
  ): object | undefined {
    // A missing or unreadable time gives NaN and so 0, which lets everything through.
    const since = Date.parse(searchParams.get('since') ?? '') || 0;
    // Includes the second itself, so an entry stamped exactly `since` is given again.
    const isNew = (time: string) => Date.parse(time) >= since;
    if (pathname === '/user') return { login: this.botUsername };
    if (pathname === '/notifications') {
      return [...this.notifications.values()].filter(({ updated_at }) => isNew(updated_at));
    }
    // It ignores the case of names, and tells the one that counts.
    if (/^\/repos\/acme\/app$/i.test(pathname)) return { full_name: 'acme/app' };
    const reaction = /\/issues\/comments\/(\d+)\/reactions(?:\/(\d+))?$/.exec(pathname);
    if (reaction) return this.react(method, Number(reaction[1]), Number(reaction[2]));
    const [, digits, what] = /\/issues\/(\d+)(?:\/(comments|events))?$/.exec(pathname) ?? [];
    const thread = this.get(Number(digits));
    // Numbers run on across all repositories, so a thread that is found must also belong to the
    // one in the path.
    if (!thread || !pathname.startsWith(`/repos/${thread.repository}/`)) return undefined;
    if (what === 'events') return thread.events;
    if (what !== 'comments') return { ...thread, user: { login: thread.author } };
    // Stored under the bot's name and without a notification: the bot is not told of its own
    // words.
    if (method === 'POST') return this.add(thread.number, this.botUsername, body);
    return this.comments
      .filter(comment => comment.thread === thread.number && isNew(comment.created_at))
      .map(comment => ({ ...comment, user: { login: comment.author } }));
  }

  private react(method: string, commentId: number, reactionId: number): object | undefined {
    const comment = this.comments.find(({ id }) => id === commentId);
    if (!comment) return undefined;
    if (method === 'DELETE') {
      comment.eyes = comment.eyes.filter(id => id !== reactionId);
      return {};
    }
    // A comment has at most one reaction here: with eyes [1005] a second POST gives 1005 again,
    // and only an empty list draws a new id.
    const [id = ++this.count] = comment.eyes;
    comment.eyes = [id];
    return { id };
  }

  private send(response: ServerResponse, url: URL, result: object): void {
    if (!Array.isArray(result)) {
      answerJson(response, 200, result);
      return;
    }
    const page = Number(url.searchParams.get('page') ?? 1);
    const size = Number(url.searchParams.get('per_page') ?? 30);
    // With 70 entries and 30 to a page, `last` is 3: pages 1 and 2 carry a link, and page 3 has
    // entries 61 to 70 and none.
    const last = Math.ceil(result.length / size);
    if (page < last) {
      // Only the page number in this address has a meaning; its path leads to no list.
      const to = (number: number, rel: string) => `<${url.origin}/x?page=${number}>; rel="${rel}"`;
      response.setHeader('Link', `${to(page + 1, 'next')}, ${to(last, 'last')}`);
    }
    answerJson(response, 200, result.slice((page - 1) * size, page * size));
  }

  private add(thread: number, author: string, body: string): GithubComment {
    const id = ++this.count;
    const comment = { id, thread, author, body, created_at: this.tick(), eyes: [] };
    this.comments.push(comment);
    return comment;
  }

  private get(number: number): Thread | undefined {
    return this.threads[number - 1];
  }

  /** GitHub counts in seconds, and no two things happen in the same one. */
  private tick(): string {
    // Two calls within one millisecond still get different stamps, as the second is put a full
    // second ahead. Cutting off the milliseconds below cannot make them equal.
    this.time = Math.max(Date.now(), this.time + 1_000);
    return `${new Date(this.time).toISOString().slice(0, 19)}Z`;
  }
}

export const GITHUB_API_HOST = 'api.github.com';
