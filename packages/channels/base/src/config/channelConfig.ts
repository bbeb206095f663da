/*
 * Turns one raw entry of the channel settings into a checked ChannelConfig, or throws at the first
 * fault it meets. parseChannelConfig drives the work: it reads the type, checks the fields that
 * the kind requires, then parses the rest. Where a default exists, the entry's own value wins,
 * then the kind's default, then a fixed one. Fields that are not shared by all channels go into
 * `own`, and rules that span several fields are checked last. The helpers for the working folder
 * and for a group's settings can also be called without a raw entry.
 */
import { homedir } from 'node:os';
import { resolve } from 'node:path';
import { APPROVAL_MODES, type ApprovalMode } from '@tarn-code/core/config/approvalMode';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { SESSION_SCOPES, type SessionScope } from '../routing/routingKeys.ts';
import { type EnvResolution, resolveConfigEnvVar } from './envReferences.ts';
import {
  failField,
  parseBoolean,
  parseChoice,
  parseIds,
  parseObjectStringFields,
  type RawEntry,
  resolveOptionalStringField,
} from './fields.ts';
import { parseWebhookConfig, type WebhookConfig } from './webhookConfig.ts';

/** One entry of the settings' `channels`, checked and complete. */
export interface ChannelConfig {
  type: string;
  /** Where the sessions of the channel work. */
  cwd: string;
  model?: string;
  instructions?: string;
  approvalMode?: ApprovalMode;
  sessionScope: SessionScope;
  multiSession: boolean;
  senderPolicy: SenderPolicy;
  /**
   * Ids are texts here even where the settings hold numbers, so compare them with texts. Empty
   * when the entry lists nobody.
   */
  allowedUsers: readonly string[];
  dmPolicy: DmPolicy;
  groupPolicy: GroupPolicy;
  /** By the id of the chat; "*" stands for all others. Look up own members only. */
  groups: Readonly<Record<string, GroupConfig>>;
  groupHistoryLimit?: number;
  memoryScope?: MemoryScope;
  webhooks?: WebhookConfig;
  messagePrefix?: string;
  identity?: ChannelIdentity;
  dispatchMode: DispatchMode;
  /** The language of questions and their answers, such as "zh". English unless given. */
  locale?: string;
  /** Whether prompts may run by themselves. */
  loops: boolean;
  /** What only the adapter knows, such as its token. References to variables are replaced. */
  own: RawEntry;
}

const SENDER_POLICIES = ['pairing', 'allowlist', 'open'] as const;
export type SenderPolicy = (typeof SENDER_POLICIES)[number];
const DM_POLICIES = ['open', 'disabled'] as const;
export type DmPolicy = (typeof DM_POLICIES)[number];
const GROUP_POLICIES = ['disabled', 'allowlist', 'pairing', 'open'] as const;
export type GroupPolicy = (typeof GROUP_POLICIES)[number];
const DISPATCH_MODES = ['collect', 'steer', 'followup'] as const;
/** What becomes of a text that comes while the agent works for the same person. */
export type DispatchMode = (typeof DISPATCH_MODES)[number];

export interface GroupConfig {
  requireMention?: boolean;
  groupHistoryLimit?: number;
}

/** Who the agent is in this channel. */
export interface ChannelIdentity {
  id?: string;
  displayName?: string;
  description?: string;
}

export interface MemoryScope {
  namespace?: string;
  mode?: string;
}

/** What the kind of a channel says about its entries. */
export interface ChannelKind {
  requiredConfigFields: readonly string[];
  defaultSessionScope?: SessionScope;
  /**
   * Each default counts only where the entry leaves the field out or sets it to null.
   */
  defaults?: Partial<
    Pick<ChannelConfig, 'senderPolicy' | 'dmPolicy' | 'groupPolicy' | 'dispatchMode'>
  >;
}

export interface ParseOptions {
  resolveEnvVars?: EnvResolution;
  kind?: ChannelKind;
}

export function parseChannelConfig(
  name: string,
  raw: RawEntry,
  defaultCwd: string,
  { resolveEnvVars = 'strict', kind }: ParseOptions = {},
): ChannelConfig {
  const text = (field: string) => resolveOptionalStringField(name, raw, field, resolveEnvVars);
  const type = text('type') ?? failField(name, 'type', 'must name the kind of the channel.');
  // Any falsy value counts as missing, so "" fails as well. The raw value is tested, so "$TOKEN"
  // passes here even when the variable is unset; resolving it is a later step.
  const missing = kind?.requiredConfigFields.find(field => !raw[field]);
  if (missing) failField(name, missing, 'is required.');
  const { senderPolicy, dmPolicy, groupPolicy, dispatchMode } = kind?.defaults ?? {};
  // These fields have no default. They stay apart so that withoutAbsent can drop the undefined
  // ones, and the config then has no such key at all. Webhooks are left out when references stay
  // unresolved, because parsing them reads secrets from the environment.
  const optional = {
    model: text('model'),
    instructions: text('instructions'),
    approvalMode: parseApprovalModeConfig(name, raw),
    groupHistoryLimit: readNumber(name, raw, 'groupHistoryLimit'),
    memoryScope: parseMemoryScopeConfig(name, raw),
    webhooks: resolveEnvVars === false ? undefined : parseWebhookConfig(name, raw),
    messagePrefix: text('messagePrefix'),
    locale: text('locale'),
    identity: parseObjectStringFields(name, raw, 'identity', ['id', 'displayName', 'description']),
  };
  const config: ChannelConfig = {
    type,
    cwd: resolveChannelCwd(text('cwd'), defaultCwd),
    sessionScope:
      parseChoice(name, raw, 'sessionScope', SESSION_SCOPES) ?? kind?.defaultSessionScope ?? 'user',
    multiSession: parseBoolean(name, raw, 'multiSession') ?? false,
    senderPolicy:
      parseChoice(name, raw, 'senderPolicy', SENDER_POLICIES) ?? senderPolicy ?? 'pairing',
    allowedUsers: parseIds(name, raw, 'allowedUsers'),
    dmPolicy: parseChoice(name, raw, 'dmPolicy', DM_POLICIES) ?? dmPolicy ?? 'open',
    groupPolicy: parseChoice(name, raw, 'groupPolicy', GROUP_POLICIES) ?? groupPolicy ?? 'disabled',
    groups: parseGroups(name, raw),
    dispatchMode:
      parseChoice(name, raw, 'dispatchMode', DISPATCH_MODES) ?? dispatchMode ?? 'collect',
    loops: parseBoolean(name, raw, 'loops') ?? true,
    own: readOwnFields(raw, resolveEnvVars),
    ...withoutAbsent(optional),
  };
  // Needs the finished config, since multiSession and sessionScope may come from defaults. The raw
  // entry goes along because webhooks may have been left out of the config above, and they must
  // still be refused.
  const problem = multiSessionCompatibilityError(name, config, raw);
  if (problem) throw new Error(problem);
  return config;
}

export function parseApprovalModeConfig(name: string, raw: RawEntry): ApprovalMode | undefined {
  return parseChoice(name, raw, 'approvalMode', APPROVAL_MODES);
}

function parseMemoryScopeConfig(name: string, raw: RawEntry): MemoryScope | undefined {
  const scope = parseObjectStringFields(name, raw, 'memoryScope', ['namespace', 'mode']);
  // An absent or empty mode passes, because parseObjectStringFields has already dropped it.
  if (scope?.['mode'] !== undefined && scope['mode'] !== 'metadata-only') {
    failField(name, 'memoryScope.mode', 'must be "metadata-only".');
  }
  return scope;
}

/** Named tasks belong to one person each, so nothing may be shared in such a channel. */
function multiSessionCompatibilityError(
  name: string,
  { multiSession, sessionScope }: ChannelConfig,
  { groupHistoryLimit, groups, webhooks }: RawEntry,
): string | undefined {
  if (!multiSession) return undefined;
  // A limit of 0 means no history, so a channel with multiSession may still state it.
  const isOn = (limit: unknown) => typeof limit === 'number' && limit !== 0;
  const channel = `Channel "${name}"`;
  if (sessionScope !== 'user') {
    return `${channel} requires sessionScope "user" when multiSession is enabled.`;
  }
  if (isOn(groupHistoryLimit)) {
    return `${channel} cannot use groupHistoryLimit when multiSession is enabled.`;
  }
  const entries = isRecord(groups) ? Object.entries(groups) : [];
  // The channel's own limit isn't enough to look at: one group can switch history on for itself.
  // The "*" entry is checked like the others.
  const group = entries.find(([, each]) => isRecord(each) && isOn(each['groupHistoryLimit']));
  if (group) {
    return `${channel} group "${group[0]}" cannot use groupHistoryLimit when multiSession is enabled.`;
  }
  if (webhooks === undefined || webhooks === null) return undefined;
  return `${channel} cannot use webhooks when multiSession is enabled.`;
}

/** Where the sessions of a channel work. */
export function resolveChannelCwd(cwd: string | undefined, defaultCwd: string): string {
  if (cwd === undefined) return defaultCwd;
  // Only a tilde that stands alone or before a slash means the home folder. "~bob" is an ordinary
  // folder name below defaultCwd. For a default of "/repo", "src" gives "/repo/src", while an
  // absolute path replaces the default.
  if (!/^~(?:[/\\]|$)/.test(cwd)) return resolve(defaultCwd, cwd);
  // "~/work" becomes ["work"] and so the folder "work" in the home folder; "~" alone leaves no
  // parts and gives the home folder itself. Passing "/work" in one piece would make resolve forget
  // the home folder, since an absolute part discards what stands before it.
  return resolve(
    homedir(),
    ...cwd
      .slice(1)
      .split(/[/\\]+/)
      .filter(Boolean),
  );
}

function parseGroups(name: string, raw: RawEntry): Record<string, GroupConfig> {
  const { groups } = raw;
  if (groups === undefined || groups === null) return {};
  if (!isRecord(groups)) return failField(name, 'groups', 'must be an object.');
  // Without a prototype, an id such as "__proto__" is stored as a plain key and nothing is
  // inherited.
  const found: Record<string, GroupConfig> = Object.create(null);
  for (const [id, group] of Object.entries(groups)) {
    // A value that isn't an object, such as true, still lists the group, just without settings of
    // its own. That matters to findGroupConfig, which then no longer falls back to "*".
    const entry = isRecord(group) ? group : {};
    const requireMention = parseBoolean(name, entry, 'requireMention');
    const groupHistoryLimit = readNumber(name, entry, 'groupHistoryLimit');
    // Fields unknown here are kept from the entry; the checked values are laid over them.
    found[id] = { ...entry, ...withoutAbsent({ requireMention, groupHistoryLimit }) };
  }
  return found;
}

/** Its own entry, or that for all others. */
export function findGroupConfig(
  { groups }: Pick<ChannelConfig, 'groups'>,
  chatId: string,
): GroupConfig | undefined {
  // The chat's own entry is tried first and replaces "*" as a whole; the two are not merged. With
  // entries for "-5" and "*", chat "-5" gets only its own settings and chat "-7" gets those of
  // "*". Object.hasOwn keeps inherited names from being taken for groups.
  const key = [chatId, '*'].find(each => Object.hasOwn(groups, each));
  return key === undefined ? undefined : groups[key];
}

/**
 * Missing and null give undefined, while 0 is a value and is kept. A number in quotes fails.
 */
function readNumber(name: string, raw: RawEntry, field: string): number | undefined {
  const value = raw[field];
  if (value === undefined || value === null) return undefined;
  return typeof value === 'number' ? value : failField(name, field, 'must be a number.');
}

/**
 * Whatever is not in this set ends up in `own`. A new shared setting must be added here too, or
 * the adapter gets it as one of its own.
 */
const SHARED_FIELDS: ReadonlySet<string> = new Set([
  'type',
  'cwd',
  'model',
  'instructions',
  'approvalMode',
  'sessionScope',
  'multiSession',
  'senderPolicy',
  'allowedUsers',
  'dmPolicy',
  'groupPolicy',
  'groups',
  'groupHistoryLimit',
  'memoryScope',
  'webhooks',
  'messagePrefix',
  'identity',
  'dispatchMode',
  'locale',
  'loops',
]);

/**
 * Only texts at the top level have their references replaced; those inside nested objects and
 * lists are passed on as written.
 */
function readOwnFields(raw: RawEntry, mode: EnvResolution): RawEntry {
  return Object.fromEntries(
    Object.entries(raw)
      .filter(([field]) => !SHARED_FIELDS.has(field))
      .map(([field, value]) => [
        field,
        typeof value === 'string' ? resolveConfigEnvVar(value, mode) : value,
      ]),
  );
}

type Present<Fields> = { [Name in keyof Fields]?: Exclude<Fields[Name], undefined> };

/**
 * Drops undefined only: { requireMention: false, groupHistoryLimit: undefined } becomes {
 * requireMention: false }, and 0 or "" would stay too. In a spread, a key holding undefined would
 * overwrite an earlier value.
 */
function withoutAbsent<Fields extends object>(fields: Fields): Present<Fields> {
  const present = Object.entries(fields).filter(([, value]) => value !== undefined);
  return Object.fromEntries(present) as Present<Fields>;
}
