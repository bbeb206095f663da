/*
 * Offers the themes in a list, or stores a theme straight away when the parameters bring a known
 * name. Highlighting an entry changes the active theme in the shared theme manager, and closing
 * the dialog applies whatever the merged settings then say. An unknown name opens the list with a
 * message.
 */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { changeSettings } from '../../../config/watchers/changeSettings.ts';
import { t } from '../../../i18n/translate.ts';
import { DrawnRows } from '../../components/messages/DrawnRows.tsx';
import { drawDiff } from '../../components/messages/drawDiff.ts';
import { AUTO_THEME_NAME, applyThemeSettings, themeManager } from '../../themes/themeManager.ts';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { ScopedChoice } from '../settings/ScopedChoice.tsx';
import { buildThemeItems } from './themeItems.ts';

/** Shows each theme while one moves through the list. Escape brings the old one back. */
export function ThemeDialog(props: DialogProps<'theme'>): ReactNode {
  const { session, parameters, width } = props;
  const { settings } = session.starting;
  const { name } = parameters;
  const isKnown =
    name === AUTO_THEME_NAME || themeManager.findThemeByName(name ?? '\0') !== undefined;
  // Only the setter is needed: the theme manager lives outside React, so a change there draws
  // nothing by itself.
  const [, redraw] = useState(0);
  // Runs on leaving and reads the settings at that moment: a stored choice stays, a mere preview
  // is undone.
  useEffect(() => () => void applyThemeSettings(settings.merged), [settings]);
  const latest = useRef(props);
  latest.current = props;
  // Depends on the name alone, so a new `onClose` or other fresh props don't store the theme a
  // second time; `latest` supplies them. An error goes to the history, as the dialog closes either
  // way.
  useEffect(() => {
    if (name === undefined || !isKnown) return;
    const { session, onClose } = latest.current;
    const { settings } = session.starting;
    const write = { scope: 'User', key: 'ui.theme', value: name } as const;
    changeSettings(session.starting, session.settingsFrontEnd, {
      scope: 'User',
      keys: [write.key],
      save: () => settings.setValues([write]),
    })
      .catch(error => session.history.addItem({ type: 'error', text: getErrorMessage(error) }))
      .finally(onClose);
  }, [name, isKnown]);
  // Must stay below the hooks, which React needs in the same order on each render.
  if (name !== undefined && isKnown) return null;

  const inUse = settings.merged.ui?.theme ?? AUTO_THEME_NAME;
  const items = buildThemeItems(themeManager.availableThemes, [
    ...themeManager.customThemes.keys(),
  ]);
  // Drawn anew on each render, so it takes on the highlighted theme.
  const sample = drawDiff(SAMPLE, 'sample.py', Math.max(20, width - 6));
  return (
    <ScopedChoice
      {...props}
      title={t('Theme')}
      settingKey="ui.theme"
      rows={items.map(({ key, value, label, themeTypeDisplay }) => ({
        key,
        value,
        label,
        isCurrent: value === inUse,
        ...(value !== AUTO_THEME_NAME && { description: themeTypeDisplay }),
      }))}
      {...(name !== undefined && {
        initialProblem: t('Theme "{{themeName}}" not found in selected scope.', {
          themeName: name,
        }),
      })}
      onHighlight={value => {
        themeManager.setActiveTheme(value);
        redraw(count => count + 1);
      }}
      preview={{ rows: sample.length, view: <DrawnRows rows={sample} /> }}
    />
  );
}

const SAMPLE = `@@ -1,4 +1,4 @@
 def greet(name):
-    return "Hi " + name
+    return f"Hello, {name}!"
 # Every guest
 greet("moss")`;
