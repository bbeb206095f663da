/** What the model is told that it can load. */
import type { SkillEntry } from '../engine/prompts/skillListing.ts';
import { getToolAliases } from '../tools/base/toolEnablement.ts';
import { cutText } from '../utils/text/formatters.ts';
import { isSkillEnabled, type SkillSwitches } from './isSkillEnabled.ts';
import type { SkillConfig } from './skillConfig.ts';

/** The session or one of its agents: they have different tools. */
export interface SkillUser extends SkillSwitches {
  /**
   * Without a registry a user counts as having no tools, which rules out the skills that require
   * some.
   */
  getToolRegistry(): { getAllToolNames(): readonly string[] } | undefined;
  getPromptRegistry(): { getAllPrompts(): readonly ServerPrompt[] } | undefined;
}

interface ServerPrompt {
  name: string;
  description?: string;
}

interface SkillSource {
  listSkills(): Promise<readonly SkillConfig[]>;
  isActivated(skill: SkillConfig): boolean;
}

export async function collectAvailableSkillEntries(
  manager: SkillSource,
  config: SkillUser,
): Promise<{ entries: SkillEntry[] }> {
  const skills = await manager.listSkills();
  return { entries: toEntries(skills, manager, config) };
}

export function toEntries(
  skills: readonly SkillConfig[],
  manager: Pick<SkillSource, 'isActivated'>,
  config: SkillUser,
): SkillEntry[] {
  // Two steps, because the names of all usable skills are needed below, including those that are
  // not offered.
  const usable = skills.filter(skill => isUsable(skill, config));
  const offered = usable.filter(skill => skill.modelInvocable && manager.isActivated(skill));
  // A usable skill that the model may not invoke, or that is not activated, still keeps its name:
  // a server prompt called the same is left out rather than listed in its place.
  const taken = new Set(usable.map(({ name }) => name));
  // The filter adds names as it goes, so of two prompts with one name the first wins.
  const prompts = (config.getPromptRegistry()?.getAllPrompts() ?? []).filter(({ name }) => {
    const isFree = !taken.has(name);
    taken.add(name);
    return isFree;
  });
  // Skills come before prompts. An empty `whenToUse` leaves the key out altogether, and prompts
  // have no `level`.
  return [
    ...offered.map(({ name, description, whenToUse, level }) => ({
      name,
      description: bound(description),
      level,
      ...(whenToUse && { whenToUse: bound(whenToUse) }),
    })),
    ...prompts.map(({ name, description = '' }) => ({ name, description: bound(description) })),
  ];
}

/** The list goes with every request, and a project or a server may have put a whole book there. */
function bound(text: string): string {
  // A text of exactly 1,500 is kept whole. A longer one is cut to one less, which leaves room for
  // the ellipsis.
  return text.length > MAX_LISTED_CHARS ? `${cutText(text, MAX_LISTED_CHARS - 1)}…` : text;
}

const MAX_LISTED_CHARS = 1_500;

/** Switched on, and with all the tools that it speaks of. */
export function isUsable(
  skill: SkillConfig,
  config: Pick<SkillUser, 'getToolRegistry'> & SkillSwitches,
): boolean {
  return isSkillEnabled(config, skill) && hasTools(skill, config);
}

function hasTools({ requires = [] }: SkillConfig, config: Pick<SkillUser, 'getToolRegistry'>) {
  // Comes before the registry is asked, so a skill without requirements is usable even where there
  // is none.
  if (requires.length === 0) return true;
  const names = config.getToolRegistry()?.getAllToolNames() ?? [];
  // A skill may name a tool by one of its readable aliases, so these count as present along with
  // the registered name.
  const known = new Set(names.flatMap(name => [name, ...getToolAliases(name).readable]));
  return requires.every(name => known.has(name));
}
