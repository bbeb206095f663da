import { getNestedProperty } from './nestedSettings.ts';
import { setValuesReversibly } from './reversibleWrite.ts';
import { type LoadedSettings, SettingScope, type SettingsWrite } from './settings.ts';

/** The scope that defines the model providers; undefined when none does. */
export function getModelProvidersOwnerScope(
  settings: LoadedSettings,
): 'Workspace' | 'User' | undefined {
  const defines = (scope: SettingScope) =>
    settings.forScope(scope).originalSettings.modelProviders !== undefined;
  const workspaceCounts = settings.isTrusted && settings.workspaceSettingsActive;
  if (workspaceCounts && defines(SettingScope.Workspace)) return SettingScope.Workspace;
  return defines(SettingScope.User) ? SettingScope.User : undefined;
}

/** A model is remembered beside the providers that it comes from. */
export function getPersistScopeForModelSelection(settings: LoadedSettings): 'Workspace' | 'User' {
  return getModelProvidersOwnerScope(settings) ?? SettingScope.User;
}

/** What setting up a provider needs of the settings. */
export interface ProviderSettingsWriter {
  /** Takes models, sign-in and model choice. Keys belong into `User`. */
  readonly modelScope: 'Workspace' | 'User';
  /** As the scope's file has it, so that it can be put back. */
  getValue(scope: 'Workspace' | 'User', key: string): unknown;
  setValues(writes: readonly SettingsWrite[]): void;
  /** Gives a function that puts everything back as it was. */
  setValuesReversibly(writes: readonly SettingsWrite[]): () => void;
}

export function createLoadedSettingsAdapter(settings: LoadedSettings): ProviderSettingsWriter {
  return {
    modelScope: getPersistScopeForModelSelection(settings),
    getValue: (scope, key) =>
      structuredClone(getNestedProperty(settings.forScope(scope).originalSettings, key)),
    setValues: writes => settings.setValues(writes),
    setValuesReversibly: writes => setValuesReversibly(settings, writes),
  };
}
