import { isAbsolute, relative, resolve } from 'node:path';
import { TARN_DIR } from '../../config/storage/homeFolder.ts';
import { Storage } from '../../config/storage/storage.ts';
import { findDefinitionFiles } from '../../files/definitionFiles.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { hideUsedKeys } from '../../secrets/usedKeys.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { readRegularText } from '../../utils/files/regularFile.ts';
import { createGlobMatcher } from '../../utils/globs/globMatcher.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { parseYaml, splitFrontMatter } from '../../utils/text/frontMatter.ts';
import { normalizeContent, stripHtmlComments } from '../../utils/text/sanitizeText.ts';
import { frame } from './framing.ts';

export interface RuleFile {
  filePath: string;
  description?: string;
  /** Globs of the files for which the rule counts; without them it always counts. */
  paths?: string[];
  content: string;
}

export interface RulesLoadResult {
  /** The framed rules that always count. */
  content: string;
  ruleCount: number;
  conditionalRules: RuleFile[];
}

/** The user's rules, then those of the project, unless its user doesn't trust it. */
export async function loadRules(
  projectRoot: string,
  isTrusted: boolean,
  excludes: readonly string[] = [],
  isDenied: (filePath: string) => boolean = () => false,
): Promise<RulesLoadResult> {
  const globalFolder = resolve(Storage.getGlobalTarnDir(), 'rules');
  const projectFolder = resolve(projectRoot, TARN_DIR, 'rules');
  const rules = await loadRulesFromDir(globalFolder, excludes, { isDenied });
  if (isTrusted && projectFolder !== globalFolder) {
    const own = { boundary: projectRoot, isDenied };
    rules.push(...(await loadRulesFromDir(projectFolder, excludes, own)));
  }
  const baseline = rules.filter(rule => !rule.paths);
  return {
    content: formatRules(baseline, projectRoot),
    ruleCount: baseline.length,
    conditionalRules: rules.filter(rule => rule.paths),
  };
}

export interface RulesFolder {
  /** Links that lead out of this folder are not followed. */
  boundary?: string;
  /** Whether a file must stay away from the model. A link may give it the name of a rule. */
  isDenied?: (filePath: string) => boolean;
}

/** All Markdown files below a folder, in the order of their paths. */
export async function loadRulesFromDir(
  directory: string,
  excludes: readonly string[],
  { boundary, isDenied = () => false }: RulesFolder = {},
): Promise<RuleFile[]> {
  // "style.md" stands for a file of that name in any folder.
  const patterns = excludes.map(it => (isAbsolute(it) || it.startsWith('**') ? it : `**/${it}`));
  const isExcluded = createGlobMatcher(patterns, { dot: true });
  const rules: RuleFile[] = [];
  const found = await findDefinitionFiles(directory, { ending: /\.md$/, boundary, isDeep: true });
  for (const { path: file } of found) {
    if (isExcluded(file)) {
      debugLogger.debug(`Excluding rule by setting: ${file}`);
      continue;
    }
    if (isDenied(file)) continue;
    try {
      const rule = parseRuleFile(hideUsedKeys(readRegularText(file)), file);
      if (rule) rules.push(rule);
    } catch (error) {
      debugLogger.warn(`Failed to load rule file ${file}: ${getErrorMessage(error)}`);
    }
  }
  return rules;
}

/** Nothing for a rule without content. */
export function parseRuleFile(text: string, filePath: string): RuleFile | undefined {
  const { frontMatter, body } = splitFrontMatter(normalizeContent(text));
  const content = stripHtmlComments(body).trim();
  if (!content) return undefined;
  const header = frontMatter === undefined ? {} : readHeader(frontMatter, filePath);
  return { filePath, ...header, content };
}

export function formatRules(rules: readonly RuleFile[], projectRoot: string): string {
  return rules
    .map(({ filePath, content }) => {
      const shown = isAbsolute(filePath) ? relative(projectRoot, filePath) : filePath;
      return frame('Rule', shown.replaceAll('\\', '/'), content.trim());
    })
    .join('\n\n');
}

function readHeader(text: string, file: string): Pick<RuleFile, 'description' | 'paths'> {
  let header: unknown;
  try {
    header = parseYaml(text);
  } catch (error) {
    debugLogger.warn(`Failed to parse frontmatter in ${file}: ${getErrorMessage(error)}`);
  }
  if (!isRecord(header)) return {};
  const { description, paths } = header;
  const globs = (Array.isArray(paths) ? paths : typeof paths === 'string' ? [paths] : [])
    .map(String)
    .filter(Boolean);
  return {
    ...(description === undefined || description === null
      ? {}
      : { description: String(description) }),
    ...(globs.length > 0 ? { paths: globs } : {}),
  };
}

const debugLogger = createDebugLogger('RULES');
