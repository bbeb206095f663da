import { relative, resolve, sep } from 'node:path';
import { wrapSystemReminder } from '../../engine/content/systemReminderTags.ts';
import { createGlobMatcher } from '../../utils/globs/globMatcher.ts';
import { isSubpath } from '../../utils/paths/paths.ts';
import { formatRules, type RuleFile } from './rules.ts';

/**
 * Rules that count only for some files. The model gets each one when it first uses such a file, and
 * not before: most sessions need few of them.
 */
export class ConditionalRules {
  private projectRoot = '';
  private rules: ReadonlyArray<{ rule: RuleFile; matches: (path: string) => boolean }> = [];
  /** Texts of rules: a rule that was changed on disk is a new one. */
  private readonly due = new Set<string>();
  private readonly delivered = new Set<string>();

  /** The globs of the rules begin at the project root. */
  setRules(rules: readonly RuleFile[], projectRoot: string): void {
    this.projectRoot = projectRoot;
    this.rules = rules.map(rule => ({
      rule,
      matches: createGlobMatcher(rule.paths ?? [], { dot: true }),
    }));
  }

  /** The same rules for an agent, who has not been told of any yet. */
  forAgent(): ConditionalRules {
    const own = new ConditionalRules();
    own.projectRoot = this.projectRoot;
    own.rules = this.rules;
    return own;
  }

  /** Called with each path that a finished file call has named; `folder` is the session's own. */
  noteFile(file: string, folder = this.projectRoot): void {
    const path = resolve(folder, file);
    if (!isSubpath(this.projectRoot, path)) return;
    const name = relative(this.projectRoot, path).split(sep).join('/');
    for (const { rule, matches } of this.rules) {
      if (!this.delivered.has(rule.content) && matches(name)) this.due.add(rule.content);
    }
  }

  /** The rules that are due, as a reminder for the next request. From now on they count as told. */
  takeReminder(): string | undefined {
    const rules = this.rules.map(({ rule }) => rule).filter(rule => this.due.has(rule.content));
    this.due.clear();
    if (rules.length === 0) return undefined;
    for (const rule of rules) this.delivered.add(rule.content);
    return wrapSystemReminder(`${INTRO}\n\n${formatRules(rules, this.projectRoot)}`);
  }

  /** After a cut of the history the model may have lost them. */
  forgetDelivered(): void {
    this.delivered.clear();
  }
}

const INTRO =
  'These project rules apply to files that you have just used. Follow them from now on.';
