/*
 * Shows a heading and a radio list of scopes, fitted into the rows it is given. The list reports
 * the choice through the callbacks; focus decides on the mark and bold type of the heading and on
 * the numbers of the rows.
 */
import type { ReactNode } from 'react';
import type { SettingScope } from '../../../config/settings/settings.ts';
import { t } from '../../../i18n/translate.ts';
import { RadioButtonSelect } from '../../components/shared/RadioButtonSelect.tsx';
import { Box, Text } from '../../renderer/elements.ts';
import type { ScopeItem } from '../settings/settingScopes.ts';

interface ScopeSelectorProps {
  /** How many rows of the screen it may take, all in all. */
  height: number;
  /** Of `getScopeItems`. */
  scopes: readonly ScopeItem[];
  /**
   * If it is not among the scopes, the first one is marked.
   */
  initialScope?: SettingScope;
  isFocused: boolean;
  onSelect: (scope: SettingScope) => void;
  onHighlight?: (scope: SettingScope) => void;
}

/** Asks in which of the settings files a choice is saved. */
export function ScopeSelector({
  height,
  scopes,
  initialScope,
  isFocused,
  onSelect,
  onHighlight,
}: ScopeSelectorProps): ReactNode {
  // The heading and the blank row take two rows. Three scopes in 5 rows keep the gap, in 4 they
  // lose it and still all fit, and in 3 the list has to do with two rows.
  const hasGap = height >= scopes.length + 2;
  return (
    <Box flexDirection="column" flexShrink={0}>
      <Text bold={isFocused} wrap="truncate">
        {isFocused ? '> ' : '  '}
        {t('Apply To')}
      </Text>
      <Box marginTop={hasGap ? 1 : 0}>
        <RadioButtonSelect
          items={scopes.map(({ label, value }) => ({ key: value, label, value }))}
          initialIndex={Math.max(
            0,
            scopes.findIndex(({ value }) => value === initialScope),
          )}
          isFocused={isFocused}
          maxRows={Math.max(1, height - (hasGap ? 2 : 1))}
          showNumbers={isFocused}
          onSelect={onSelect}
          {...(onHighlight && { onHighlight })}
        />
      </Box>
    </Box>
  );
}
