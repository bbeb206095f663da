/** Git does the same under several names: `git p`, where the user has such an alias, and `git send-pack` for a push. */
import { readGitAliases } from '../git/repositoryPrograms.ts';
import { readGitText } from '../shell/lines/gitOptions.ts';
import { getLineForms } from './commandForms.ts';

/** Adds what the commands of git stand for. Never use these to allow anything. */
export function withGitNames(forms: ReadonlySet<string>, directory: string): ReadonlySet<string> {
  const found = new Set(forms);
  let aliases: ReadonlyMap<string, string> | undefined;
  // An alias may stand for another one. What is added here is looked at in turn.
  for (const form of found) {
    const [, subcommand = '', rest = ''] = /^git (\S+)(.*)$/s.exec(readGitText(form).text) ?? [];
    if (!subcommand || found.size > MAX_FORMS) continue;
    if (PUSHING.test(`${subcommand}${rest}`)) found.add(`git push${rest}`);
    aliases ??= readGitAliases(directory);
    const meant = aliases.get(subcommand.toLowerCase())?.trim();
    if (meant === undefined) continue;
    const line = meant.startsWith('!') ? meant.slice(1) : `git ${meant}`;
    for (const it of getLineForms(`${line}${rest}`)) found.add(it);
  }
  return found;
}

/** Against aliases that go round in a circle. */
const MAX_FORMS = 1_000;

const PUSHING = /^(?:http-push|lfs push|send-pack|subtree push)(?: |$)/;
