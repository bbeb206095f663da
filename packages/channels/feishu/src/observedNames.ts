import type { ObservedContacts } from '@tarn-code/channel-base/contacts/observedContactStore';
import type { ChannelEnvelope } from '@tarn-code/channel-base/inbound/envelope';
import { sanitizeSenderName } from '@tarn-code/channel-base/text/guards';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { FeishuAnswer, FeishuApi } from './feishuApi.ts';
import { getIdKind } from './platform.ts';

type Label = string | undefined;

/** What people and groups are called: events tell only their ids. */
export class ObservedNames {
  private readonly api: FeishuApi;
  private readonly readContacts: () => ObservedContacts | undefined;
  private readonly userNames = new Map<string, string>();
  private readonly chatNames = new Map<string, string>();
  private readonly userLookups = new Map<string, Promise<Label>>();
  private readonly chatLookups = new Map<string, Promise<Label>>();
  private isHydrated = false;

  constructor(api: FeishuApi, readContacts: () => ObservedContacts | undefined) {
    this.api = api;
    this.readContacts = readContacts;
  }

  /** Has to run before the first contact is recorded, else ids would take the place of known names. */
  hydrate(): void {
    if (this.isHydrated) return;
    this.isHydrated = true;
    const contacts = this.readContacts();
    if (!contacts) return;
    const { users, groups } = contacts;
    takeNewest([...users, ...groups.flatMap(group => group.users)], this.userNames);
    takeNewest(groups, this.chatNames);
  }

  /** The names that are known already. */
  name(envelope: ChannelEnvelope): void {
    this.hydrate();
    const senderName = this.userNames.get(envelope.senderId);
    const chatName = envelope.isGroup ? this.chatNames.get(envelope.chatId) : undefined;
    if (senderName) envelope.senderName = senderName;
    if (chatName) envelope.chatName = chatName;
  }

  /** Asks for those that are not. True when there is something new. */
  async enrich(envelope: ChannelEnvelope): Promise<boolean> {
    const { senderId, senderName, chatId, chatName, isGroup } = envelope;
    await Promise.all([this.findUser(senderId), isGroup ? this.findChat(chatId) : undefined]);
    this.name(envelope);
    return envelope.senderName !== senderName || envelope.chatName !== chatName;
  }

  findUser(userId: string): Promise<Label> {
    const kind = getIdKind(userId);
    return this.find(userId, this.userNames, this.userLookups, {
      ask: () =>
        this.api.call('POST', `/contact/v3/users/basic_batch?user_id_type=${kind}`, {
          body: { user_ids: [userId] },
          silent: true,
        }),
      read: data => {
        const users = readMember(data, 'users');
        return readText(Array.isArray(users) ? users[0] : undefined, 'name');
      },
    });
  }

  findChat(chatId: string): Promise<Label> {
    const path = `/im/v1/chats/${encodeURIComponent(chatId)}`;
    return this.find(chatId, this.chatNames, this.chatLookups, {
      ask: () => this.api.call('GET', path, { silent: true }),
      read: data => readText(data, 'name'),
    });
  }

  /** Each id is asked for once, whatever comes of it: an app without the right to read names stays so. */
  private async find(
    id: string,
    names: Map<string, string>,
    lookups: Map<string, Promise<Label>>,
    { ask, read }: Lookup,
  ): Promise<Label> {
    const known = names.get(id);
    if (known) return known;
    const running = lookups.get(id);
    if (running) return running;
    const lookup = (async () => {
      const answer = await ask();
      // A new token may help.
      if (!answer || answer.status === 401) lookups.delete(id);
      if (!answer?.ok) return undefined;
      const label = sanitizeSenderName(read(answer.data)?.trim() ?? '');
      if (label === 'unknown') return undefined;
      names.set(id, label);
      // What is dropped here may still be in the file.
      if (capObservedCache(names)) this.isHydrated = false;
      return label;
    })();
    lookups.set(id, lookup);
    capObservedCache(lookups);
    return lookup;
  }
}

interface Lookup {
  ask: () => Promise<FeishuAnswer | undefined>;
  read: (data: unknown) => string | undefined;
}

interface Seen {
  id: string;
  label: string;
  lastObservedAt: string;
}

/** Of two names of the same time the later one wins. */
function takeNewest(seen: readonly Seen[], names: Map<string, string>): void {
  const newest = new Map<string, Seen>();
  for (const each of seen) {
    const held = newest.get(each.id);
    const isName = each.label !== each.id;
    if (isName && (!held || each.lastObservedAt >= held.lastObservedAt)) newest.set(each.id, each);
  }
  for (const { id, label } of newest.values()) names.set(id, label);
  capObservedCache(names);
}

/** Takes out the oldest entries. Whether there were too many. */
function capObservedCache(cache: Map<string, unknown>): boolean {
  const surplus = [...cache.keys()].slice(0, Math.max(0, cache.size - MAX_OBSERVED));
  for (const key of surplus) cache.delete(key);
  return surplus.length > 0;
}

const MAX_OBSERVED = 1_000;
