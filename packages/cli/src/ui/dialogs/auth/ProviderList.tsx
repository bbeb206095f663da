/*
 * Shows a few rows with the reason for asking, and below them a searchable list of providers in
 * three groups. The account rows lead the first group, and whether they include signing out
 * depends on stored credentials that are read after mounting. A choice is handed to the parent as
 * the provider's whole configuration or as one of two words.
 */
import { readStoredCredentials } from '@tarn-code/core/engine/oauth/oauthCredentials';
import { ALL_PROVIDERS } from '@tarn-code/core/models/providerSetup/providerCatalogue';
import type { ProviderConfig } from '@tarn-code/core/models/providerSetup/providerSetupTypes';
import { type ReactNode, useEffect, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { makeVisible } from '../../../text/visibleText.ts';
import { wrapText } from '../../markdown/wrapText.ts';
import { Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { SearchList } from '../parts/SearchList.tsx';
import type { SearchRow } from '../parts/searchRows.ts';

/**
 * The two words stand for rows that are no provider, so whoever receives a choice has to test for
 * them before using it as a configuration.
 */
export type ProviderChoice = ProviderConfig | 'account' | 'sign-out';

interface ProviderListProps {
  width: number;
  height: number;
  /** Why this is asked, or what is in use. */
  reason: string;
  isFocused: boolean;
  onSelect: (choice: ProviderChoice) => void;
  onEscape: () => void;
}

/** Where the models can come from. */
export function ProviderList(props: ProviderListProps): ReactNode {
  const { width, height, reason, isFocused, onSelect, onEscape } = props;
  const [isSignedIn, setIsSignedIn] = useState(false);
  // The list is drawn as signed out at first, and the row for signing out appears once the
  // credentials have been read. They are read once per mount.
  useEffect(() => {
    void readStoredCredentials().then(stored => setIsSignedIn(stored !== undefined));
  }, []);
  // The reason gives way to the list, but keeps at least one row. At height 8 it gets min(3, 8 -
  // 6) = 2 rows; at height 5 the difference is negative and it still gets 1.
  const reasonRows = wrapText(makeVisible(reason), width, { hard: true }).slice(
    0,
    Math.max(1, Math.min(MAX_REASON_ROWS, height - MIN_LIST_ROWS)),
  );
  return (
    <>
      {reasonRows.map((row, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a row has nothing but its place.
        <Text key={index} color={theme.text.secondary} wrap="truncate">
          {row}
        </Text>
      ))}
      <SearchList
        width={width}
        height={Math.max(1, height - reasonRows.length)}
        rows={getRows(isSignedIn)}
        isFocused={isFocused}
        onSelect={onSelect}
        onEscape={onEscape}
      />
    </>
  );
}

const MAX_REASON_ROWS = 3;
/**
 * Only limits the reason. In a low dialog the list itself may get fewer rows, down to one.
 */
const MIN_LIST_ROWS = 6;

function getRows(isSignedIn: boolean): Array<SearchRow<ProviderChoice>> {
  const groups = [
    { id: 'ostrel', label: 'Ostrel Cairnworks' },
    { id: 'third-party', label: t('Third-party Providers') },
    { id: 'custom', label: t('Custom Provider') },
  ];
  // The order of the groups is the order on screen. A provider without a uiGroup falls under the
  // third-party ones, and one whose uiGroup matches none of these ids would not be listed.
  return groups.flatMap(({ id, label: group }) => [
    ...(id === 'ostrel' ? getAccountRows(isSignedIn).map(row => ({ ...row, group })) : []),
    ...ALL_PROVIDERS.filter(({ uiGroup = 'third-party' }) => uiGroup === id).map(provider => ({
      key: provider.id,
      value: provider,
      group,
      label: provider.label,
      description: t(provider.description),
    })),
  ]);
}

/**
 * Signing in stays on offer after a sign-in; signing out is only added below it.
 */
function getAccountRows(isSignedIn: boolean): Array<SearchRow<ProviderChoice>> {
  const account: SearchRow<ProviderChoice> = {
    key: 'account',
    value: 'account',
    label: t('Sign in with your account'),
    description: t('Without a key, in your browser'),
  };
  if (!isSignedIn) return [account];
  return [account, { key: 'sign-out', value: 'sign-out', label: t('Sign out') }];
}
