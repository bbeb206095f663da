/*
 * Turns permission rules into a short phrase for the user, by splitting each into tool and
 * specifier and letting the kind of specifier choose the wording.
 */
import { CANONICAL_TO_RULE_DISPLAY, getSpecifierKind } from './ruleParser.ts';

const DISPLAY_NAME_TO_VERB: Readonly<Record<string, string>> = {
  Bash: 'run',
  Read: 'read files',
  Edit: 'edit files',
  WebFetch: 'fetch from',
  WebSearch: 'search the web',
  ReadMcpResource: 'read documents of the server',
};

/** Says in words what an answer that allows always would allow. */
export function buildHumanReadableRuleLabel(rules: readonly string[]): string {
  return rules.map(describeRule).join(', ');
}

function describeRule(rule: string): string {
  const open = rule.indexOf('(');
  const displayName = open < 0 ? rule : rule.slice(0, open);
  const verb = DISPLAY_NAME_TO_VERB[displayName];
  if (open < 0) return verb ?? displayName.toLowerCase();
  const specifier = rule.slice(open + 1, -1);
  const words = verb ?? displayName.toLowerCase();
  switch (getKind(displayName)) {
    case 'path':
      // With a `*` the whole verb stays, as in "edit files in src"; a single file needs only its
      // first word, as in "edit a.ts".
      return specifier.includes('*')
        ? `${words} in ${cleanPathSpecifier(specifier)}`
        : `${words.split(' ')[0]} ${cleanPathSpecifier(specifier)}`;
    case 'command':
      return `${(verb ?? 'run').split(' ')[0]} '${specifier}' commands`;
    case 'domain':
      return `${words} ${specifier}`;
    case 'literal':
      return `${words} "${specifier}"`;
  }
}

function getKind(displayName: string) {
  // Looks the table up backwards, from display name to canonical name. Names without an entry,
  // such as those of MCP tools, count as literal.
  const entry = Object.entries(CANONICAL_TO_RULE_DISPLAY).find(([, name]) => name === displayName);
  return entry ? getSpecifierKind(entry[0]) : 'literal';
}

/** `//x` is the absolute path `/x`; `/x` and `./x` lie in the project. */
function cleanPathSpecifier(specifier: string): string {
  const path = specifier.startsWith('//') ? specifier.slice(1) : specifier.replace(/^\.?\/+/, '');
  return path.replace(/(?<=.)\/\*\*?$/, '') || specifier;
}
