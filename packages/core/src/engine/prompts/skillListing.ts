import { escapeXml } from '../../utils/text/escapeXml.ts';

/** A skill as the model is told of it. */
export interface SkillEntry {
  name: string;
  description: string;
  whenToUse?: string;
  /** Where the skill comes from. Commands of tool servers have none. */
  level?: string;
}

/** The same list whatever the order of the entries, so that equal lists are equal texts. */
export function renderAvailableSkillsBlock(entries: readonly SkillEntry[]): string {
  return [...entries].sort(byName).map(renderEntry).join('\n');
}

function renderEntry({ name, description, whenToUse, level }: SkillEntry): string {
  const hint = level && whenToUse ? ` — ${escapeXml(whenToUse)}` : '';
  const origin = level ? ` (${level})` : '';
  return [
    '<skill>',
    '<name>',
    escapeXml(name),
    '</name>',
    '<description>',
    escapeXml(description) + hint + origin,
    '</description>',
    ...(level ? ['<location>', level, '</location>'] : []),
    '</skill>',
  ].join('\n');
}

function byName(one: SkillEntry, other: SkillEntry): number {
  return one.name < other.name ? -1 : one.name > other.name ? 1 : 0;
}
