/** Some settings have a dialog of their own, which knows more about them than a list of values does. */
export interface SettingDialogs {
  openThemeDialog: () => void;
  openEditorDialog: () => void;
  openOutputStyleDialog: () => void;
  openModelDialog: (options: { fastModelMode?: boolean; visionModelMode?: boolean }) => void;
  closeSettingsDialog: () => void;
}

/** What follows when a setting was chosen; without a name, the dialog only closes. */
export function handOffSetting(setting: string | undefined, dialogs: SettingDialogs): void {
  const handOff = HAND_OFFS.get(setting) ?? (({ closeSettingsDialog }) => closeSettingsDialog());
  handOff(dialogs);
}

export function hasOwnDialog(setting: string): boolean {
  return HAND_OFFS.has(setting);
}

const HAND_OFFS: ReadonlyMap<string | undefined, (dialogs: SettingDialogs) => void> = new Map([
  ['ui.theme', ({ openThemeDialog }) => openThemeDialog()],
  ['general.preferredEditor', ({ openEditorDialog }) => openEditorDialog()],
  ['general.outputStyle', ({ openOutputStyleDialog }) => openOutputStyleDialog()],
  ['fastModel', ({ openModelDialog }) => openModelDialog({ fastModelMode: true })],
  ['visionModel', ({ openModelDialog }) => openModelDialog({ visionModelMode: true })],
]);
