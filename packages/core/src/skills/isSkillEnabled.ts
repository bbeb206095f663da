import type { ExtensionManager } from '../extensions/extensionManager.ts';
import type { ExtensionRecord } from '../extensions/extensionRecord.ts';

export interface ListedSkill {
  name: string;
  /** `extension`, or who else has written it. */
  level: string;
  extensionName?: string;
  filePath: string;
}

/** What the settings and the extensions say of a session's skills. */
export interface SkillSwitches {
  disabledSkillNames: readonly string[];
  /** Names of skills that count as enabled whatever their extension says. */
  enabledSkillNamesProvider: (() => readonly string[]) | undefined;
  getExtensions(): readonly ExtensionRecord[];
  getExtensionManager(): Pick<ExtensionManager, 'getExtensionSkillState'> | undefined;
}

export function isSkillEnabled(config: SkillSwitches, skill: ListedSkill): boolean {
  const name = normalize(skill.name);
  const isDisabled = config.disabledSkillNames.some(each => normalize(each) === name);
  if (skill.level !== 'extension') return !isDisabled;

  const owner = config
    .getExtensions()
    .find(
      extension =>
        extension.name === skill.extensionName &&
        extension.skills?.some(owned => owned.filePath === skill.filePath),
    );
  if (!owner?.isActive || isDisabled) return false;
  if (config.enabledSkillNamesProvider?.().some(each => normalize(each) === name)) return true;
  const state = config.getExtensionManager()?.getExtensionSkillState(owner.id, skill.name);
  return state?.workspaceEnabled ?? state?.defaultEnabled ?? true;
}

function normalize(name: string): string {
  return name.trim().toLowerCase();
}
