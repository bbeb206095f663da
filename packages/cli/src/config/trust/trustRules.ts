import { dirname } from 'node:path';
import { findInnerClone } from '@tarn-code/core/git/innerClones';
import { findForeignTree } from '@tarn-code/core/git/worktrees/worktreeNames';
import { isSubpath } from '@tarn-code/core/utils/paths/paths';
import { getPathComparisonVariants } from './pathComparison.ts';

export const TrustLevel = {
  /** The folder and everything below, but for other repositories that were cloned into its own. */
  TRUST: 'TRUST',
  /** The folder's parent and everything below. */
  TRUST_SIBLINGS: 'TRUST_SIBLINGS',
  /** The folder and everything below. */
  DO_NOT_TRUST: 'DO_NOT_TRUST',
} as const;
export type TrustLevel = (typeof TrustLevel)[keyof typeof TrustLevel];

export function isTrustLevel(value: unknown): value is TrustLevel {
  return Object.values(TrustLevel).some(level => level === value);
}

/** From folder to level. */
export type TrustConfig = Readonly<Record<string, TrustLevel>>;

/** Undefined when no rule covers the path. */
export function resolveTrustDecision(config: TrustConfig, path: string): boolean | undefined {
  return toTrustDecision(getExplicitTrustLevel(config, path));
}

export function toTrustDecision(level: TrustLevel | null): boolean | undefined {
  return level === null ? undefined : level !== TrustLevel.DO_NOT_TRUST;
}

/** The level of the rule that governs the path, or null. */
export function getExplicitTrustLevel(config: TrustConfig, path: string): TrustLevel | null {
  return resolveTrustRule(buildTrustPrecedenceRules(config), path)?.trustLevel ?? null;
}

/** One spelling of a folder that a rule covers, with all below it. */
interface TrustPrecedenceRule {
  root: string;
  /** With links followed: a long link to a short path doesn't count as closer. */
  realRoot: string;
  trustLevel: TrustLevel;
}

function buildTrustPrecedenceRules(config: TrustConfig): TrustPrecedenceRule[] {
  return Object.entries(config).flatMap(([folder, trustLevel]) =>
    [...getPathComparisonVariants(folder)].map(variant => {
      const root = trustLevel === TrustLevel.TRUST_SIBLINGS ? dirname(variant) : variant;
      return { root, realRoot: followLinks(root), trustLevel };
    }),
  );
}

/** The closest folder decides; between equally close ones a no counts more than a yes. */
function resolveTrustRule(
  rules: readonly TrustPrecedenceRule[],
  path: string,
): TrustPrecedenceRule | undefined {
  const paths = [...getPathComparisonVariants(path)];
  const realPath = followLinks(path);
  const isDenial = (rule: TrustPrecedenceRule) => rule.trustLevel === TrustLevel.DO_NOT_TRUST;
  // A pull request is the work of others, and nobody was asked about it with the repository around it. A link beside
  // it may lead there.
  const isMeantBy = ({ realRoot, trustLevel }: TrustPrecedenceRule) => {
    const foreign =
      findForeignTree(realPath) ??
      (trustLevel === TrustLevel.TRUST ? findInnerClone(realRoot, realPath) : undefined);
    return foreign === undefined || isSubpath(foreign, realRoot);
  };
  return rules
    .filter(rule => paths.some(child => isSubpath(rule.root, child)))
    .filter(rule => isDenial(rule) || isMeantBy(rule))
    .sort(
      (a, b) => b.realRoot.length - a.realRoot.length || Number(isDenial(b)) - Number(isDenial(a)),
    )[0];
}

function followLinks(path: string): string {
  return [...getPathComparisonVariants(path)].at(-1) ?? path;
}
