import { useState } from 'preact/hooks';
import { t } from '../../i18n/translate.ts';
import { useShell } from '../app/shell.ts';
import { AccountSignIn } from './AccountSignIn.tsx';
import { ProviderForm } from './ProviderForm.tsx';
import type { PanelProps } from './panelCatalogue.ts';

/** With an account, or with a key for a provider of models. */
export function SignInPanel({ view }: PanelProps) {
  const { link, conversation } = useShell();
  const hasBoth = link.has('auth_device_flow') && link.has('auth_providers');
  // A new user needs nothing for a code. Who has models already wants to add others.
  const isNewUser = conversation.configOptions.length === 0;
  const [usesAccount, setUsesAccount] = useState(
    hasBoth ? isNewUser : link.has('auth_device_flow'),
  );
  return (
    <>
      {usesAccount ? <AccountSignIn view={view} /> : <ProviderForm />}
      {hasBoth && (
        <button type="button" class="quiet" onClick={() => setUsesAccount(!usesAccount)}>
          {usesAccount ? t('Use a key instead') : t('Use an account instead')}
        </button>
      )}
    </>
  );
}
