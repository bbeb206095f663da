/** What the store knows of each extension, and what follows from it. */
import { isRecord } from '../../utils/json/isRecord.ts';
import { canonicalizeWorkspacePath } from '../../utils/paths/paths.ts';
import type { ExtensionIdentity } from '../extensionRecord.ts';
import {
  isLegacyProjection,
  type LegacyProjection,
  matchesRule,
  toPathRule,
  toRulePath,
} from './legacyProjection.ts';

export type Activation = 'enabled' | 'disabled';
export type WorkspaceActivation = Activation | 'inherit';

export interface StoreState {
  /** One more with each change. */
  generation: number;
  /**
   * The keys must be 64 lowercase hex digits, or isStoreState refuses the whole state. The name
   * inside the policy is separate and is what the legacy rules go by, without regard to case.
   */
  extensions: Record<string, ExtensionPolicy>;
  /**
   * Rules under names that no policy bears. They are kept so that buildLegacyProjection can write
   * them out again.
   */
  legacyProjectionRemainder?: LegacyProjection;
  legacyProjectionHash: string;
}

export interface ExtensionPolicy {
  name: string;
  defaultActivation: Activation;
  /** By the real path of the folder. */
  workspaceOverrides: Record<string, WorkspaceActivation>;
  /** Rules that another program has written, for whole folder trees. */
  legacyPathRules?: string[];
  skillWorkspaceOverrides?: Record<string, Record<string, boolean>>;
  /** Another number with other files. */
  artifactGeneration?: number;
  /** The folder of the extension; its name when absent. */
  artifactDirectory?: string;
  /** Somebody has switched the extension before it was installed. */
  declarationOnly?: boolean;
}

/**
 * One object for the whole process, and it isn't frozen. Copy it together with its `extensions`
 * before adding a policy, or the next user of it starts with that policy.
 */
export const EMPTY_STATE: StoreState = { generation: 0, extensions: {}, legacyProjectionHash: '' };

export function createPolicy(name: string): ExtensionPolicy {
  return { name, defaultActivation: 'enabled', workspaceOverrides: {} };
}

export function isStoreState(value: unknown): value is StoreState {
  if (!isRecord(value)) return false;
  const { generation, extensions, legacyProjectionRemainder: remainder } = value;
  return (
    Number.isSafeInteger(generation) &&
    isRecord(extensions) &&
    Object.entries(extensions).every(([id, it]) => /^[0-9a-f]{64}$/.test(id) && isPolicy(it)) &&
    (remainder === undefined || isLegacyProjection(remainder)) &&
    typeof value['legacyProjectionHash'] === 'string'
  );
}

/**
 * The artifact folder must be a single name: the pattern refuses an empty one, one of dots only
 * such as `..`, and one with a slash or backslash, while `a.b` passes.
 */
function isPolicy(value: unknown): value is ExtensionPolicy {
  if (!isRecord(value)) return false;
  const { name, workspaceOverrides, legacyPathRules: rules, artifactDirectory: folder } = value;
  // The defaults let a policy without these fields pass the checks below; they are not written
  // into the value.
  const { skillWorkspaceOverrides: skills = {}, artifactGeneration = 0 } = value;
  return (
    typeof name === 'string' &&
    isActivation(value['defaultActivation']) &&
    isRecord(workspaceOverrides) &&
    Object.values(workspaceOverrides).every(it => it === 'inherit' || isActivation(it)) &&
    (rules === undefined || (Array.isArray(rules) && rules.every(it => typeof it === 'string'))) &&
    isRecord(skills) &&
    Object.values(skills).every(isRecord) &&
    Number.isSafeInteger(artifactGeneration) &&
    (folder === undefined || (typeof folder === 'string' && !/^\.*$|[/\\]/.test(folder)))
  );
}

function isActivation(value: unknown): value is Activation {
  return value === 'enabled' || value === 'disabled';
}

/**
 * `effective` is what counts, the other fields say where it came from. getActivation itself never
 * gives `cli_override`.
 */
export interface ResolvedActivation {
  default: Activation;
  workspace: WorkspaceActivation;
  effective: Activation;
  source: 'default' | 'workspace' | 'legacy_rule' | 'cli_override';
}

/** What is said of the folder itself counts first, then the last rule that covers it. */
export function getActivation(
  { extensions }: StoreState,
  { id }: Pick<ExtensionIdentity, 'id'>,
  workspacePath: string,
): ResolvedActivation {
  const policy = extensions[id];
  const canonical = canonicalizeWorkspacePath(workspacePath);
  const byDefault = policy?.defaultActivation ?? 'enabled';
  // Only the canonical path is looked up, so an override must be stored under it, as
  // clearWorkspaceActivation does.
  const workspace = policy?.workspaceOverrides[canonical];
  const given = { default: byDefault, workspace: workspace ?? 'inherit' } as const;
  // A stored `inherit` also ends the search here, unlike a missing entry, though both are reported
  // as `inherit`. With the default `enabled` and a covering rule that begins with `!`, the stored
  // `inherit` gives `enabled` and the missing entry gives `disabled`.
  if (workspace !== undefined) {
    const effective = workspace === 'inherit' ? byDefault : workspace;
    return { ...given, effective, source: workspace === 'inherit' ? 'default' : 'workspace' };
  }
  // Both spellings of the path are tried, because a rule may name the folder by a path that isn't
  // canonical. Where several rules match, the later one wins, so their order must be kept.
  const rule = policy?.legacyPathRules?.findLast(it =>
    [workspacePath, canonical].some(path => matchesRule(it, toRulePath(path))),
  );
  if (rule === undefined) return { ...given, effective: byDefault, source: 'default' };
  const effective = rule.startsWith('!') ? 'disabled' : 'enabled';
  return { ...given, effective, source: 'legacy_rule' };
}

/** The folder follows the default again, also where a rule covers it. */
export function clearWorkspaceActivation(policy: ExtensionPolicy, workspacePath: string): void {
  const canonical = canonicalizeWorkspacePath(workspacePath);
  const isCovered = policy.legacyPathRules?.some(rule =>
    [workspacePath, canonical].some(path => matchesRule(rule, toRulePath(path))),
  );
  // Deleting the entry would hand the folder back to the rule that covers it; the stored `inherit`
  // keeps getActivation from asking the rules. The policy is changed in place.
  if (isCovered) policy.workspaceOverrides[canonical] = 'inherit';
  else delete policy.workspaceOverrides[canonical];
}

/** The rules from which older programs read the same. */
export function buildLegacyProjection({
  extensions,
  legacyProjectionRemainder = {},
}: StoreState): LegacyProjection {
  const policies = Object.values(extensions);
  // A remaining entry gives way once a policy has its name in whatever case, so that one extension
  // doesn't appear twice with different rules.
  const known = new Set(policies.map(({ name }) => name.toLowerCase()));
  const remainder = Object.entries(legacyProjectionRemainder)
    .filter(([name]) => !known.has(name.toLowerCase()))
    .map(([name, { overrides }]) => ({ name, overrides }));
  const own = policies.flatMap(policy => {
    const { name, defaultActivation, workspaceOverrides, legacyPathRules = [] } = policy;
    const overrides = [
      ...(defaultActivation === 'disabled' ? ['!/*'] : []),
      ...legacyPathRules,
      ...Object.entries(workspaceOverrides).map(([path, activation]) =>
        toPathRule(path, activation === 'inherit' ? defaultActivation : activation),
      ),
    ];
    // An extension that is enabled by default and has neither rules nor overrides needs no entry.
    return overrides.length > 0 ? [{ name, overrides }] : [];
  });
  // The lists are copied, so that a change to the projection doesn't reach the remainder in the
  // state.
  return Object.fromEntries(
    [...remainder, ...own].map(({ name, overrides }) => [name, { overrides: [...overrides] }]),
  );
}

/**
 * Another program has changed the rules since the state was written: they say the last word, from the
 * first rule to the last.
 */
export function takeOverProjection(state: StoreState, projection: LegacyProjection): StoreState {
  const byName = new Map(
    Object.entries(projection).map(([name, it]) => [name.toLowerCase(), it.overrides]),
  );
  // The overrides are emptied because getActivation asks them before the rules: an old one would
  // outvote what the other program has written. A policy whose name has no rules is enabled
  // everywhere again.
  const extensions = Object.entries(state.extensions).map(([id, policy]) => {
    const { legacyPathRules: _, ...rest } = policy;
    const rules = byName.get(policy.name.toLowerCase()) ?? [];
    byName.delete(policy.name.toLowerCase());
    const changed: ExtensionPolicy = {
      ...rest,
      workspaceOverrides: {},
      defaultActivation: rules[0] === '!/*' ? 'disabled' : 'enabled',
      ...(rules.length > 0 && { legacyPathRules: rules[0] === '!/*' ? rules.slice(1) : rules }),
    };
    return [id, changed] as const;
  });
  // The old remainder is dropped, as the projection brings its own. `generation` and
  // `legacyProjectionHash` are carried over unchanged, so updating them is left to the caller.
  const { legacyProjectionRemainder: _, ...rest } = state;
  // This has to follow the loop over the policies, which takes each name it has used out of
  // `byName`; what is left belongs to no policy.
  const remainder = Object.entries(projection).filter(([name]) => byName.has(name.toLowerCase()));
  return {
    ...rest,
    extensions: Object.fromEntries(extensions),
    ...(remainder.length > 0 && { legacyProjectionRemainder: Object.fromEntries(remainder) }),
  };
}
