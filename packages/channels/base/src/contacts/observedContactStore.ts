/*
 * Keeps a JSON file of the people seen by channels, with the groups and topics they were seen in.
 * observe checks a sighting, reads the whole file, replaces the older sighting with the same key
 * and writes everything back, newest first. list relies on that order when it folds the sightings
 * into users and groups. Both go through read, which refuses a file that breaks the rules instead
 * of repairing it. Nothing is cached between calls.
 */
import { chmodSync, mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { atomicWriteFileSync } from '@tarn-code/core/utils/files/atomicWrite';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readJsonFile } from '../state/jsonFile.ts';

/** A person, a group or a topic, and what people call it. */
export interface ContactIdentity {
  id: string;
  label: string;
}

export interface Observation {
  user: ContactIdentity;
  group?: ContactIdentity;
  /** Of a group. */
  topic?: ContactIdentity;
}

export interface ObservedContact extends Observation {
  channelName: string;
  lastObservedAt: string;
}

type Seen = ContactIdentity & { lastObservedAt: string };

/**
 * `users` holds those seen outside groups. Somebody seen only in a group appears only under that
 * group.
 */
export interface ObservedContacts {
  users: Array<Seen & { channelName: string }>;
  groups: Array<Seen & { channelName: string; users: Seen[] }>;
}

/** Whom the channels of a workspace have seen, since platforms tell only numbers. Newest first. */
export class ObservedContactStore {
  private readonly path: string;
  /**
   * Limits what is written and also what is accepted: read refuses a file with more entries than
   * this.
   */
  private readonly maxCount: number;
  private readonly now: () => Date;

  constructor(path: string, { maxCount = 2_000, now = () => new Date() } = {}) {
    this.path = path;
    this.maxCount = maxCount;
    this.now = now;
  }

  /** Fails when the file is damaged, which then stays as it is. */
  observe(channelName: string, observation: Observation): void {
    const now = this.now();
    const { user, group, topic } = observation;
    // The order of the keys matters, because the comparison below works on the JSON text.
    const contact = {
      channelName,
      user: cutLabel(user),
      ...(group && { group: cutLabel(group) }),
      ...(topic && { topic: cutLabel(topic) }),
      lastObservedAt: now.toISOString(),
    };
    // Checked before anything is stored, since one bad entry would make read refuse the whole file
    // later.
    if (!isObservedContact(contact)) throw new Error('Invalid observed contact observation.');
    const stored = this.read();
    const key = makeKey(contact);
    const [latest] = stored;
    // Only the newest entry is compared, so a repeat is skipped after 40 seconds but written after
    // 60, or as soon as somebody else has written in between. A negative age means the clock was
    // set back, and then it is written too.
    const age = latest ? now.getTime() - Date.parse(latest.lastObservedAt) : Infinity;
    const isSame =
      JSON.stringify({ ...latest, lastObservedAt: '' }) ===
      JSON.stringify({ ...contact, lastObservedAt: '' });
    // Somebody who writes ten messages in a row costs one writing.
    if (isSame && age >= 0 && age < WRITE_AGAIN_MS) return;
    const oldest = now.getTime() - OBSERVED_CONTACT_RETENTION_SECONDS * 1_000;
    const others = stored.filter(
      each => Date.parse(each.lastObservedAt) >= oldest && makeKey(each) !== key,
    );
    // Times in ISO form sort correctly as text. The sort is stable, so the new contact stays first
    // among equal times.
    const contacts = [contact, ...others].sort((a, b) =>
      b.lastObservedAt.localeCompare(a.lastObservedAt),
    );
    // Beyond maxCount the oldest entries fall away.
    this.write(contacts.slice(0, this.maxCount));
  }

  list(freshWithinSeconds = DEFAULT_FRESHNESS_SECONDS): ObservedContacts {
    const oldest = this.now().getTime() - freshWithinSeconds * 1_000;
    const found: ObservedContacts = { users: [], groups: [] };
    for (const { channelName, user, group, lastObservedAt } of this.read()) {
      if (Date.parse(lastObservedAt) < oldest) continue;
      const seen = { ...user, lastObservedAt };
      if (!group) {
        found.users.push({ channelName, ...seen });
        continue;
      }
      // The same group id in two channels makes two groups. The first sighting found is the
      // newest, so it sets the group's label and time.
      let known = found.groups.find(
        each => each.channelName === channelName && each.id === group.id,
      );
      if (!known) {
        known = { channelName, ...group, lastObservedAt, users: [] };
        found.groups.push(known);
      }
      // The newest comes first. Topics make him appear more than once.
      if (!known.users.some(({ id }) => id === user.id)) known.users.push(seen);
    }
    return found;
  }

  private read(): ObservedContact[] {
    let stored: unknown;
    try {
      stored = readJsonFile(this.path);
    } catch (error) {
      throw new Error(INVALID_REGISTRY, { cause: error });
    }
    if (stored === undefined) return [];
    if (!isRecord(stored)) throw new Error(INVALID_REGISTRY);
    // Checked before the entries, so that a file of another version gets its own message and isn't
    // reported as damaged.
    if (stored['version'] !== REGISTRY_VERSION) {
      throw new Error('Unsupported observed contact registry version.');
    }
    const { observations } = stored;
    // The order counts: makeKey reads user.id and may run only after every entry has passed
    // isObservedContact. Two entries with one key make the file invalid.
    const isValid =
      Array.isArray(observations) &&
      observations.length <= this.maxCount &&
      observations.every(isObservedContact) &&
      new Set(observations.map(makeKey)).size === observations.length;
    if (!isValid) throw new Error(INVALID_REGISTRY);
    return observations;
  }

  private write(observations: readonly ObservedContact[]): void {
    const folder = dirname(this.path);
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    try {
      // mkdirSync applies its mode only to folders it creates; this also narrows one that was
      // already there.
      chmodSync(folder, 0o700);
    } catch {
      // Some file systems have no such bits.
    }
    const text = `${JSON.stringify({ version: REGISTRY_VERSION, observations }, null, 2)}\n`;
    atomicWriteFileSync(this.path, text, { mode: 0o600, forceMode: true, noFollow: true });
  }
}

function cutLabel({ id, label }: ContactIdentity): ContactIdentity {
  // A long label is shortened, but a long id is refused later, since a cut id could match another
  // person's.
  return { id, label: label.slice(0, MAX_LABEL_LENGTH) };
}

function isObservedContact(value: unknown): value is ObservedContact {
  if (!isRecord(value)) return false;
  const { channelName, user, group, topic, lastObservedAt } = value;
  // The text must come back unchanged from toISOString, so "2026-01-01" fails. Sorting by text
  // depends on this one form. The NaN test comes first because toISOString throws on an invalid
  // date.
  const isTime =
    typeof lastObservedAt === 'string' &&
    !Number.isNaN(Date.parse(lastObservedAt)) &&
    new Date(lastObservedAt).toISOString() === lastObservedAt;
  return (
    isTime &&
    isText(channelName, MAX_ID_LENGTH) &&
    isIdentity(user) &&
    (group === undefined || isIdentity(group)) &&
    (topic === undefined || (group !== undefined && isIdentity(topic)))
  );
}

function isIdentity(value: unknown): value is ContactIdentity {
  return (
    isRecord(value) &&
    isText(value['id'], MAX_ID_LENGTH) &&
    isText(value['label'], MAX_LABEL_LENGTH)
  );
}

function isText(value: unknown, maxLength: number): boolean {
  return typeof value === 'string' && value !== '' && value.length <= maxLength;
}

/**
 * One person has separate entries for each channel, group and topic. Labels are left out, so a new
 * name replaces the old one. A missing group becomes null in the JSON, which no id can equal
 * because ids are quoted.
 */
function makeKey({ channelName, user, group, topic }: ObservedContact): string {
  return JSON.stringify([channelName, user.id, group?.id, topic?.id]);
}

const REGISTRY_VERSION = 1;
/**
 * Thirty days. Older entries stay in the file until the next observation that is written.
 */
export const OBSERVED_CONTACT_RETENTION_SECONDS = 30 * 24 * 60 * 60;
const DEFAULT_FRESHNESS_SECONDS = 7 * 24 * 60 * 60;
const WRITE_AGAIN_MS = 60_000;
const MAX_ID_LENGTH = 256;
const MAX_LABEL_LENGTH = 128;
const INVALID_REGISTRY = 'Invalid observed contact registry.';
