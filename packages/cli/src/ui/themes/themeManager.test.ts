/*
 * Tests how a theme is found, activated, hidden and reloaded, how colours resolve, and whether the
 * program's own themes are readable. Most tests use a fresh ThemeManager, but the one about
 * settings goes through the shared themeManager, because applyThemeSettings and the semantic
 * `theme` object are bound to it.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { resolveColor } from './colorNames.ts';
import { theme } from './semanticColors.ts';
import { applyThemeSettings, DEFAULT_THEME, ThemeManager, themeManager } from './themeManager.ts';

let manager: ThemeManager;
beforeEach(() => {
  // A NO_COLOR inherited from the shell that runs the tests would hide the themes under test.
  vi.stubEnv('NO_COLOR', '');
  manager = new ThemeManager();
});
afterEach(() => vi.unstubAllEnvs());

test('a name that no theme has changes nothing, and no name is the default', () => {
  expect(manager.setActiveTheme('Dracula')).toBe(true);
  expect(manager.setActiveTheme('Nosuch')).toBe(false);
  expect(manager.getActiveTheme().name).toBe('Dracula');
  expect(manager.setActiveTheme('')).toBe(true);
  expect(manager.getActiveTheme()).toBe(DEFAULT_THEME);
});

test('NO_COLOR hides every theme', () => {
  manager.setActiveTheme('Dracula');
  // The manager reads the variable at each call and keeps its active theme, so Dracula is back
  // once this is cleared.
  vi.stubEnv('NO_COLOR', '1');
  expect(manager.getSemanticColors().text.primary).toBeUndefined();
  vi.stubEnv('NO_COLOR', '');
  expect(manager.getActiveTheme().name).toBe('Dracula');
});

describe('custom themes', () => {
  test('take what they lack from the default theme', () => {
    // One of three survives: `bad` has a colour that does not resolve and `no` is not a record.
    // Each is skipped without stopping the others.
    manager.loadCustomThemes({ mine: { Background: '#123456' }, bad: { Gray: 'nosuch' }, no: 1 });
    const mine = manager.findThemeByName('mine');
    expect(mine).toMatchObject({ name: 'mine', type: 'custom' });
    expect(mine?.colors).toEqual({
      ...DEFAULT_THEME.colors,
      Background: '#123456',
      type: 'custom',
    });
    expect(manager.customThemes.size).toBe(1);
  });

  // The reload goes by the settings key and not by the display name. The last case borrows the
  // name of a built-in theme, which a lookup by display name would find instead.
  test.each([{}, { name: 'My Theme' }, { name: 'Dracula' }])(
    'stay active when the settings are read again: %j',
    names => {
      manager.loadCustomThemes({ mine: { ...names, Gray: '#111111' } });
      manager.setActiveTheme('mine');
      manager.loadCustomThemes({ mine: { ...names, Gray: '#222222' } });
      expect(manager.getActiveTheme().colors.Gray).toBe('#222222');
      // With the key gone, nothing holds the old theme any more, so getActiveTheme falls back to
      // the default.
      manager.loadCustomThemes({});
      expect(manager.getActiveTheme()).toBe(DEFAULT_THEME);
    },
  );

  test('may lie in a file', () => {
    const folder = mkdtempSync(join(tmpdir(), 'tarn-theme-'));
    const file = join(folder, 'sea.json');
    writeFileSync(file, '{"Gray": "teal"}');
    expect(manager.setActiveTheme(file)).toBe(true);
    // Replacing the custom themes must not drop one from a file, which is kept in a separate map.
    manager.loadCustomThemes({});
    expect(manager.getActiveTheme()).toMatchObject({ name: 'sea' });
    expect(manager.getSemanticColors().text.secondary).toBe('#008080');
    rmSync(folder, { recursive: true });
    // The file is gone by now, so this succeeds only through the copy kept from the earlier load.
    expect(manager.setActiveTheme(file)).toBe(true);
  });
});

test('the settings choose, and else the terminal', () => {
  vi.stubEnv('COLORFGBG', '0;15');
  applyThemeSettings({});
  expect(themeManager.getActiveTheme().name).toBe('Tarn Light');
  // Custom themes are loaded before the name is looked up, so one call can both define `mine` and
  // choose it.
  applyThemeSettings({ ui: { theme: 'mine', customThemes: { mine: { Foreground: 'White' } } } });
  expect(theme.text.primary).toBe('white');
});

test.each([
  ['#ABC', '#abc'],
  ['#abcd', undefined],
  ['Red', 'red'],
  ['Orange', '#ffa500'],
  ['constructor', undefined],
])('the colour %s is drawn as %s', (text, color) => {
  expect(resolveColor(text)).toBe(color);
});

test('code is coloured by its highlighting classes', () => {
  const { colors } = DEFAULT_THEME;
  expect(DEFAULT_THEME.getClassColor('hljs-keyword')).toBe(colors.AccentPurple);
  expect(DEFAULT_THEME.getClassColor('nosuch')).toBeUndefined();
});

/** The colours of these are the terminal's own, or belong to a scheme that people know. */
const NOT_OURS = ['ANSI', 'ANSI Light', 'Atom One Dark', 'GitHub Light'];
/**
 * Runs while the file loads, because test.each needs its table before any hook or test runs.
 */
const ourThemes = new ThemeManager().availableThemes.filter(({ name }) => !NOT_OURS.includes(name));

test.each(ourThemes)('$name can be read', ({ colors }) => {
  const { Background, Foreground, DiffAdded, DiffRemoved, ...others } = colors;
  // Plain text must be readable on both diff backgrounds too; the other colours are checked on the
  // normal background only, without the Dim ones.
  const pairs = [
    ...[DiffAdded, DiffRemoved, Background].map(background => [Foreground, background]),
    ...Object.entries(others)
      .filter(([field]) => /^(?:Accent.*(?<!Dim)|LightBlue|Comment|Gray)$/.test(field))
      .map(([, color]) => [String(color), Background]),
  ];
  const unreadable = pairs.filter(
    ([text = '', background = '']) => contrast(text, background) < 4.5,
  );
  expect(unreadable).toEqual([]);
  // Guards against a filter that matches nothing and lets the test pass idly. Now there are 3
  // pairs for the foreground and 9 others, so 12.
  expect(pairs.length).toBeGreaterThan(10);
});

/** As the accessibility guidelines for web pages define it. */
function contrast(one: string, other: string): number {
  // Sorting makes the order of the arguments irrelevant. Black and white give (1 + 0.05) / (0 +
  // 0.05) = 21.
  const [dark = 0, light = 0] = [luminance(one), luminance(other)].toSorted((a, b) => a - b);
  return (light + 0.05) / (dark + 0.05);
}

function luminance(color: string): number {
  // Needs "#" and six digits, as it reads pairs: "#ff0000" gives 1, 0 and 0.
  const [r = 0, g = 0, b = 0] = (color.slice(1).match(/../g) ?? []).map(digits => {
    const part = Number.parseInt(digits, 16) / 255;
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * r + 0.7152 * g + 0.0722 * b;
}
