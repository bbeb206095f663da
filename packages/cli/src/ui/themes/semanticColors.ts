import { resolveColor } from './colorNames.ts';
import type { SemanticColors } from './theme.ts';
import { themeManager } from './themeManager.ts';

/** The colours of the active theme. Read at each drawing, so that a change shows at once. */
export const theme: Readonly<SemanticColors> = {
  get text() {
    return themeManager.getSemanticColors().text;
  },
  get background() {
    return themeManager.getSemanticColors().background;
  },
  get border() {
    return themeManager.getSemanticColors().border;
  },
  get ui() {
    return themeManager.getSemanticColors().ui;
  },
  get status() {
    return themeManager.getSemanticColors().status;
  },
};

/** Colours that stand for nothing but themselves. */
export const Colors = {
  get AccentCyan(): string | undefined {
    const { AccentCyan } = themeManager.getActiveTheme().colors;
    return AccentCyan ? resolveColor(AccentCyan) : undefined;
  },
};
