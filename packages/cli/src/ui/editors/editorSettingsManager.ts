/*
 * Prepares the list of editors to choose from, with the unusable ones kept in it but disabled and
 * labelled with the reason. The constructor does all the checks, so an editor installed later
 * appears only in a new instance.
 */
import {
  allowEditorTypeInSandbox,
  checkHasEditorType,
  EDITOR_DISPLAY_NAMES,
  EDITOR_TYPES,
  type EditorType,
} from '@tarn-code/core/ide/externalEditors';

export interface EditorDisplay {
  name: string;
  type: EditorType | 'not_set';
  disabled: boolean;
}

/** The editors that the settings can name. Which are installed is looked up once. */
export class EditorSettingsManager {
  readonly #displays: readonly EditorDisplay[];

  constructor() {
    // Sorted by type, not by the name shown, and as a copy that leaves `EDITOR_TYPES` alone.
    const editors = EDITOR_TYPES.toSorted().map((type): EditorDisplay => {
      const isInstalled = checkHasEditorType(type);
      const isAllowed = allowEditorTypeInSandbox(type);
      // A missing installation is named first, even when the sandbox forbids the editor too.
      const problem = !isInstalled
        ? ' (Not installed)'
        : isAllowed
          ? ''
          : ' (Not available in sandbox)';
      const name = EDITOR_DISPLAY_NAMES[type] + problem;
      return { name, type, disabled: problem !== '' };
    });
    this.#displays = [{ name: 'None', type: 'not_set', disabled: false }, ...editors];
  }

  getAvailableEditorDisplays(): readonly EditorDisplay[] {
    return this.#displays;
  }
}
