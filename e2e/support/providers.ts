/**
 * Lets a session connect to providers as its front ends do, and prints a report for each command, one
 * line of JSON: `node providers.mjs <commands as JSON>`.
 */
import { once } from 'node:events';
import { loadCliConfig } from '@tarn-code/cli/config/cliConfig';
import { createLoadedSettingsAdapter } from '@tarn-code/cli/config/settings/persistScope';
import { loadSettings } from '@tarn-code/cli/config/settings/settingsLoader';
import { installProvider } from '@tarn-code/core/engine/contentGenerator/installProvider';
import { tarnOAuth2Events } from '@tarn-code/core/engine/oauth/deviceFlow';
import { clearTarnCredentials } from '@tarn-code/core/engine/oauth/oauthClient';
import { buildInstallPlan } from '@tarn-code/core/models/providerSetup/installPlan';
import { discoverProviderModels } from '@tarn-code/core/models/providerSetup/modelDiscovery';
import { ALL_PROVIDERS } from '@tarn-code/core/models/providerSetup/providerCatalogue';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';

export type ProviderCommand =
  | { do: 'signIn' | 'signOut' | 'ask' }
  /** Goes on when a line is written to the program. */
  | { do: 'wait' }
  | { do: 'connect'; baseUrl: string; apiKey: string };

/**
 * A command that gives `undefined`, such as `wait`, is printed as `{}`.
 */
export interface ProviderReport {
  result?: unknown;
  error?: string;
}

const commands: ProviderCommand[] = JSON.parse(process.argv[2] ?? '[]');
const settings = loadSettings(process.cwd());
const config = await loadCliConfig(settings, {});
const authType = config.getAuthType();
// Restores the sign-in that the settings name, unless the first command is to sign in itself.
if (authType && commands[0]?.do !== 'signIn') await config.refreshAuth(authType, true);

for (const command of commands) {
  const report: ProviderReport = await run(command).then(
    result => ({ result }),
    error => ({ error: getErrorMessage(error) }),
  );
  // Each line is written at once, so that whoever started the program can read it before answering
  // a `wait`.
  process.stdout.write(`${JSON.stringify(report)}\n`);
}
// After a `wait` the open standard input could keep the process running.
process.exit();

async function run(command: ProviderCommand): Promise<unknown> {
  switch (command.do) {
    case 'signIn': {
      // Listens before the sign-in starts, since the event comes while `refreshAuth` is still
      // running and would be missed afterwards.
      const notice = once(tarnOAuth2Events, 'auth-uri');
      await config.refreshAuth('tarn-oauth');
      // `once` gives the arguments of the event as an array, and the code is in the first. It is
      // reported only after the sign-in has succeeded.
      return (await notice)[0].user_code;
    }
    case 'signOut':
      return clearTarnCredentials();
    case 'wait':
      // `void` drops the data that was read, so it does not appear in the report.
      return void (await once(process.stdin, 'data'));
    case 'ask': {
      const request = { model: config.getModel(), contents: 'Hello' };
      const answer = await config.getContentGenerator()?.generateContent(request, 'test');
      // Without a generator or a candidate this is `undefined`. Parts without text are joined as
      // empty strings.
      return answer?.candidates?.[0]?.content?.parts?.map(part => part.text).join('');
    }
    case 'connect': {
      const { baseUrl, apiKey } = command;
      const found = await discoverProviderModels({ baseUrl, apiKey, staticModels: [] });
      const modelIds = found?.map(({ id }) => id) ?? ['guessed'];
      const provider = ALL_PROVIDERS.find(({ id }) => id === 'custom');
      if (!provider) throw new Error('There is no custom provider.');
      const plan = buildInstallPlan(provider, { baseUrl, apiKey, modelIds });
      // The adapter wraps the same settings object from which the configuration was loaded.
      await installProvider(config, plan, createLoadedSettingsAdapter(settings));
      // Shows which model the session uses once the provider is installed.
      return config.getModel();
    }
  }
}
