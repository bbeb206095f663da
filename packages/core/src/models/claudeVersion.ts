/** What the name of a Claude model tells about it. */
import type { ReasoningEffort } from './reasoning/reasoningEffort.ts';

export interface ClaudeModelVersion {
  family: ClaudeFamily;
  major: number;
  minor: number;
}

const CLAUDE_FAMILIES = ['opus', 'sonnet', 'haiku', 'fable', 'mythos'] as const;
type ClaudeFamily = (typeof CLAUDE_FAMILIES)[number];

export function parseClaudeModelVersion(model: string): ClaudeModelVersion | undefined {
  const { name, major, minor = '0' } = CLAUDE_VERSION.exec(model.toLowerCase())?.groups ?? {};
  const family = CLAUDE_FAMILIES.find(known => known === name);
  return family && { family, major: Number(major), minor: Number(minor) };
}

/** Eight digits behind the major version are a date. */
const CLAUDE_VERSION = new RegExp(
  `claude-(?<name>${CLAUDE_FAMILIES.join('|')})-(?<major>\\d+)(?:[-.](?<minor>\\d{1,2})(?!\\d))?`,
);

export function isAtLeast(version: ClaudeModelVersion, major: number, minor: number): boolean {
  return version.major > major || (version.major === major && version.minor >= minor);
}

export function anthropicSupportedEffortTiers(model: string): ReasoningEffort[] {
  const version = parseClaudeModelVersion(model);
  const tiers: ReasoningEffort[] = ['low', 'medium', 'high'];
  if (!version) return tiers;
  const isNewest = version.major >= 5;
  const { family } = version;
  if (isNewest || (family === 'opus' && isAtLeast(version, 4, 7))) tiers.push('xhigh');
  if (isNewest || (family !== 'haiku' && isAtLeast(version, 4, 6))) tiers.push('max');
  return tiers;
}

/** These choose by themselves how long they think; others are given a number of tokens. */
export function thinksAdaptively(model: string): boolean {
  const version = parseClaudeModelVersion(model);
  return version !== undefined && isAtLeast(version, 4, 6);
}

/** These think unless they are told not to. */
export function thinksByDefault(model: string): boolean {
  return (parseClaudeModelVersion(model)?.major ?? 0) >= 5;
}

/** These can't be told not to. */
export function alwaysThinks(model: string): boolean {
  const family = parseClaudeModelVersion(model)?.family;
  return family === 'fable' || family === 'mythos';
}

/**
 * These refuse every temperature, `top_p` and `top_k`, whether they think or not, and keep their
 * thoughts to themselves unless they are asked for them.
 */
export function decidesItself(model: string): boolean {
  const version = parseClaudeModelVersion(model);
  return version !== undefined && isAtLeast(version, 4, 7);
}

/** These refuse a conversation that ends with their own words. */
export function needsUserAtEnd(model: string): boolean {
  const version = parseClaudeModelVersion(model);
  if (!version) return false;
  return version.major >= 5 || (version.family !== 'haiku' && isAtLeast(version, 4, 6));
}
