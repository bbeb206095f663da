/*
 * Turns tab names into labelled tabs for DialogTabs and picks the key hint that fits the focus;
 * the caller holds the active tab and the focus, and learns of a switch through onChange.
 */
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { DialogTabs } from '../parts/DialogTabs.tsx';
import { configTabLabel } from './settingsList.ts';

interface ConfigTabBarProps {
  tabs: readonly string[];
  activeTab: string;
  /** Whether the keys are for this row, and not for what stands below it. */
  focused: boolean;
  width: number;
  onChange: (tab: string) => void;
}

export function ConfigTabBar(props: ConfigTabBarProps): ReactNode {
  const { tabs, activeTab, focused, width, onChange } = props;
  return (
    <DialogTabs
      tabs={tabs.map(id => ({ id, label: configTabLabel(id) }))}
      active={activeTab}
      width={width}
      hint={focused ? t('(←/→ to switch, ↓ to return)') : t('(↑ to switch tabs)')}
      isHintDimmed={!focused}
      onChange={onChange}
    />
  );
}
