import { type LoadedSettings, SettingScope } from '../../config/settings/settings.ts';

export interface HigherDisabled {
  /** In lower case. */
  set: ReadonlySet<string>;
  /** The scope that counts most; nothing for a skill that none of them holds back. */
  scopeOf(name: string): SettingScope | undefined;
}

/** The skills that other settings than the project's switch off, whatever the project says. */
export function buildHigherDisabled(settings: LoadedSettings): HigherDisabled {
  const names = HIGHER_SCOPES.map(scope => normalizeNames(namesFromScope(settings, scope)));
  return {
    set: new Set(names.flat()),
    scopeOf: name => {
      const [wanted = ''] = normalizeNames([name]);
      return HIGHER_SCOPES.find((_scope, index) => names[index]?.includes(wanted));
    },
  };
}

const HIGHER_SCOPES = [SettingScope.System, SettingScope.User, SettingScope.SystemDefaults];

export function namesFromScope(settings: LoadedSettings, scope: SettingScope): readonly string[] {
  return settings.forScope(scope).settings.skills?.disabled ?? [];
}

export function normalizeNames(names: readonly string[]): string[] {
  return names.map(name => name.trim().toLowerCase());
}
