import { matcherColonIndex, type PermissionRule, SHELL_LIKE_TOOLS } from './ruleParser.ts';

/** Rules that would let any code run without a look at it. In mode `auto` they don't count. */
export function isDangerousAllowRule(rule: PermissionRule): boolean {
  return !rule.invalid && isDangerousBashRule(rule);
}

export function isDangerousBashRule({ toolName, specifier }: PermissionRule): boolean {
  if (!SHELL_LIKE_TOOLS.has(toolName)) return false;
  const pattern = specifier?.trim().toLowerCase() ?? '';
  if (pattern === '' || pattern === '*') return true;
  const [word = ''] = pattern.split(/\s/, 1);
  if (!isInterpreterToken(word)) return false;
  const colon = matcherColonIndex(pattern);
  if ((pattern === word && colon < 0) || pattern.includes('*')) return true;
  return colon >= 0 && pattern.slice(colon + 1).trim() === '';
}

function isInterpreterToken(word: string): boolean {
  const withoutStars = word.replace(/\*+$/, '');
  const colon = matcherColonIndex(withoutStars);
  const program = colon < 0 ? withoutStars : withoutStars.slice(0, colon);
  const name = program.replace(/^.*[/\\]/, '').replace(/\.(?:exe|cmd|bat|com)$/, '');
  return DANGEROUS_BASH_INTERPRETERS.has(name);
}

const DANGEROUS_BASH_INTERPRETERS: ReadonlySet<string> = new Set(
  (
    'python python3 node deno bun tsx ts-node npx bunx uvx ruby perl php lua bash sh dash zsh fish ' +
    'ksh pwsh powershell cmd osascript eval exec env xargs sudo nohup timeout ssh'
  ).split(' '),
);
