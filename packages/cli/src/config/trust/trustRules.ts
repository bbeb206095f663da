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
  /** Length of the real folder, so that a long link to a short path doesn't count as closer. */
  precision: number;
  trustLevel: TrustLevel;
}

function buildTrustPrecedenceRules(config: TrustConfig): TrustPrecedenceRule[] {
  return Object.entries(config).flatMap(([folder, trustLevel]) =>
    [...getPathComparisonVariants(folder)].map(variant => {
      const root = trustLevel === TrustLevel.TRUST_SIBLINGS ? dirname(variant) : variant;
      const realRoot = [...getPathComparisonVariants(root)].at(-1) ?? root;
      return { root, precision: realRoot.length, trustLevel };
    }),
  );
}

/** The closest folder decides; between equally close ones a no counts more than a yes. */
function resolveTrustRule(
  rules: readonly TrustPrecedenceRule[],
  path: string,
): TrustPrecedenceRule | undefined {
  const paths = [...getPathComparisonVariants(path)];
  const isDenial = (rule: TrustPrecedenceRule) => rule.trustLevel === TrustLevel.DO_NOT_TRUST;
  // A pull request is the work of others, and nobody was asked about it with the repository around it.
  const covers = (rule: TrustPrecedenceRule, child: string) => {
    const foreign =
      findForeignTree(child) ??
      (rule.trustLevel === TrustLevel.TRUST ? findInnerClone(rule.root, child) : undefined);
    return (
      isSubpath(rule.root, child) &&
      (isDenial(rule) || foreign === undefined || isSubpath(foreign, rule.root))
    );
  };
  return rules
    .filter(rule => paths.some(child => covers(rule, child)))
    .sort((a, b) => b.precision - a.precision || Number(isDenial(b)) - Number(isDenial(a)))[0];
}
