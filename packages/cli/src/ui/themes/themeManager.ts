import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { Settings } from '../../config/settingsSchema/settingsSchema.ts';
import { getTerminalBackground } from '../terminal/terminalBackground.ts';
import {
  ANSI,
  AtomOneDark,
  AyuDark,
  DefaultDark,
  Dracula,
  GitHubDark,
  NoColorTheme,
  ShadesOfPurple,
  TarnDark,
} from './builtin/darkThemes.ts';
import {
  ANSILight,
  AyuLight,
  DefaultLight,
  GitHubLight,
  GoogleCode,
  TarnLight,
  XCode,
} from './builtin/lightThemes.ts';
import { createCustomTheme, validateCustomTheme } from './customTheme.ts';
import type { SemanticColors, Theme } from './theme.ts';
import { isPath, loadThemeFromFile } from './themeFile.ts';

export const DEFAULT_THEME = TarnDark;
/** Follows the terminal. */
export const AUTO_THEME_NAME = 'auto';

const logger = createDebugLogger('THEME');

export class ThemeManager {
  readonly availableThemes: readonly Theme[] = [
    AyuDark,
    AyuLight,
    AtomOneDark,
    Dracula,
    DefaultLight,
    DefaultDark,
    GitHubDark,
    GitHubLight,
    GoogleCode,
    TarnLight,
    TarnDark,
    ShadesOfPurple,
    XCode,
    ANSI,
    ANSILight,
  ];
  /** By their key in the settings. */
  readonly customThemes = new Map<string, Theme>();
  /** By their path. */
  readonly #fileThemes = new Map<string, Theme>();
  #activeTheme: Theme = DEFAULT_THEME;
  /** Under which the active theme was found; its display name may be another one. */
  #activeName = '';

  /** False when there is no theme of that name; the active one stays then. */
  setActiveTheme(name: string | undefined): boolean {
    if (name === AUTO_THEME_NAME) {
      const theme = getTerminalBackground() === 'light' ? TarnLight : TarnDark;
      logger.debug(`Auto-detected theme: ${theme.name}`);
      this.#activate(theme, theme.name);
      return true;
    }
    const theme = this.findThemeByName(name);
    if (!theme) return false;
    this.#activate(theme, name ?? '');
    return true;
  }

  getActiveTheme(): Theme {
    if (process.env['NO_COLOR']) return NoColorTheme;
    if (!this.#isHeld(this.#activeTheme)) this.#activate(DEFAULT_THEME, '');
    return this.#activeTheme;
  }

  getSemanticColors(): SemanticColors {
    return this.getActiveTheme().semanticColors;
  }

  findThemeByName(name: string | undefined): Theme | undefined {
    if (!name) return DEFAULT_THEME;
    const builtIn = this.availableThemes.find(theme => theme.name === name);
    if (builtIn) return builtIn;
    return isPath(name) ? this.#findFileTheme(name) : this.customThemes.get(name);
  }

  /** Replaces all custom themes. An active one goes on as what now stands under its key. */
  loadCustomThemes(settings: Readonly<Record<string, unknown>> | undefined): void {
    const isCustomActive = [...this.customThemes.values()].includes(this.#activeTheme);
    this.customThemes.clear();
    for (const [key, value] of Object.entries(settings ?? {})) this.#loadCustomTheme(key, value);
    const reloaded = isCustomActive && this.customThemes.get(this.#activeName);
    if (reloaded) this.#activeTheme = reloaded;
  }

  #loadCustomTheme(key: string, value: unknown): void {
    const { theme, error, warning } = validateCustomTheme(value);
    if (!theme) {
      logger.warn(`Invalid custom theme "${key}": ${error}`);
      return;
    }
    if (warning) logger.warn(`Theme "${key}": ${warning}`);
    try {
      this.customThemes.set(key, createCustomTheme(key, theme, DEFAULT_THEME.colors));
    } catch (failure) {
      logger.warn(`Failed to load custom theme "${key}":`, failure);
    }
  }

  #findFileTheme(path: string): Theme | undefined {
    const theme = loadThemeFromFile(path, DEFAULT_THEME.colors);
    if (theme) this.#fileThemes.set(path, theme);
    // A file that is being edited may be broken for a moment.
    return theme ?? this.#fileThemes.get(path);
  }

  #activate(theme: Theme, name: string): void {
    this.#activeTheme = theme;
    this.#activeName = name;
  }

  #isHeld(theme: Theme): boolean {
    return (
      this.availableThemes.includes(theme) ||
      [...this.customThemes.values()].includes(theme) ||
      this.#fileThemes.has(this.#activeName)
    );
  }
}

export const themeManager = new ThemeManager();

/** For the start, and for each change of the settings. False when their theme does not exist. */
export function applyThemeSettings(settings: Settings): boolean {
  themeManager.loadCustomThemes(settings.ui?.customThemes);
  return themeManager.setActiveTheme(settings.ui?.theme ?? AUTO_THEME_NAME);
}
