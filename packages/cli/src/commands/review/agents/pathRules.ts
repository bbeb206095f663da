/** What to look at in files of certain kinds, for the reviewers who have such files in front of them. */
import { pathTool } from '../checks/linters.ts';
import { isContractDocument } from '../context/contractDocuments.ts';
import { isTestPath } from '../diff/diffParser.ts';
import { isPromptPath } from './agentRoles.ts';
import { briefText } from './briefTexts.ts';
import { inertPath } from './inertText.ts';

interface PathRule {
  title: string;
  /** The name of its checklist among the briefs. */
  checklist: string;
  matches: (path: string) => boolean;
  /** Of these paths the rule says less, so they are named last. */
  outOfScope?: (path: string) => boolean;
}

/**
 * The order here is the order of the sections in the brief. A path can match several rules and is
 * then named under each.
 */
const PATH_RULES: readonly PathRule[] = [
  { title: 'Contract documents', checklist: 'rules/contracts', matches: isContractDocument },
  {
    title: 'Prompts and instructions',
    checklist: 'rules/prompts',
    matches: isPromptPath,
    outOfScope: isTestPath,
  },
  {
    title: 'Workflows and images',
    checklist: 'rules/pipelines',
    matches: path =>
      ['actionlint', 'hadolint'].includes(pathTool(path) ?? '') ||
      /(?:^|\/)(?:(?:\.gitlab-ci\.ya?ml|jenkinsfile|docker-compose[^/]*\.ya?ml)$|\.circleci\/)/i.test(
        path,
      ),
  },
  {
    title: 'Shell scripts',
    checklist: 'rules/shell',
    matches: path => pathTool(path) === 'shellcheck' || /\.(?:zsh|bats)$/i.test(path),
  },
  {
    title: 'Migrations',
    checklist: 'rules/migrations',
    // Either the folder or the ending is enough: `migration/001.ts` fits by its folder,
    // `db/setup.sql` by its ending.
    matches: path => /(?:^|\/)migrations?\/|\.sql$/i.test(path),
    outOfScope: isTestPath,
  },
  {
    title: 'Manifests and lock files',
    checklist: 'rules/manifests',
    // Wrapped in a function, since `MANIFEST` is declared further down and can't be read yet while
    // this list is built.
    matches: path => MANIFEST.test(path),
  },
  {
    title: 'Translations',
    checklist: 'rules/translations',
    matches: path =>
      /(?:^|\/)(?:locales?|i18n|translations|lang)\/.{0,1000}\.(?:json|ya?ml|po|properties|strings|xliff?|arb|ts|js)$/i.test(
        path,
      ),
    outOfScope: isTestPath,
  },
  { title: 'Tests', checklist: 'rules/tests', matches: isTestPath },
];

/**
 * Compares the whole name of a file, in any folder: `web/package.json` fits, `my-package.json`
 * doesn't. There is no flag `g`, with which `test` would keep a position from one path to the
 * next.
 */
const MANIFEST =
  /(?:^|\/)(?:package(?:-lock)?\.json|npm-shrinkwrap\.json|yarn\.lock|pnpm-lock\.yaml|cargo\.(?:toml|lock)|go\.(?:mod|sum)|pyproject\.toml|poetry\.lock|requirements[^/]*\.txt|pom\.xml|build\.gradle(?:\.kts)?|gemfile(?:\.lock)?|composer\.(?:json|lock))$/i;

/** Empty when no rule fits. */
export function pathRulesFor(paths: readonly string[]): string {
  const rules = PATH_RULES.flatMap(rule => {
    const matched = paths.filter(rule.matches);
    return matched.length > 0 ? [{ rule, matched }] : [];
  });
  if (rules.length === 0) return '';
  const sections = rules.flatMap(({ rule, matched }) => [
    `### ${rule.title} — ${describePaths(rule, matched)}`,
    '',
    briefText(rule.checklist),
    '',
  ]);
  // `trimEnd` takes off the blank line that the last section leaves behind.
  return ['## Rules for the files in front of you', '', ...sections].join('\n').trimEnd();
}

/**
 * Paths out of scope go to the end and so are the first to be cut, while the order within both
 * groups stays. With 9 paths in scope and 3 out of it, the 10 shown are those 9 and the first of
 * the 3, followed by `…and 2 more`.
 */
export function describePaths({ outOfScope }: PathRule, matched: readonly string[]): string {
  const isLast = (path: string) => outOfScope?.(path) ?? false;
  const sorted = [...matched.filter(path => !isLast(path)), ...matched.filter(isLast)];
  const shown = sorted.slice(0, MAX_SHOWN).map(inertPath).join(', ');
  const more = sorted.length - MAX_SHOWN;
  return more > 0 ? `${shown}, …and ${more} more` : shown;
}

const MAX_SHOWN = 10;
