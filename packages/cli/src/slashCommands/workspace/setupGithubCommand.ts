/*
 * Sets up the workflows first, and then answers with a shell tool call that prints the outcome and
 * opens the pages with the remaining steps. The addresses are checked before a command is built
 * from them, and the text and the fallback addresses are quoted for the shell. The setup itself is
 * thus finished by the time the tool call is handed back.
 */
import { ToolNames } from '@tarn-code/core/tools/base/toolNames';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { quoteForShell } from '@tarn-code/core/utils/process/processRunner';
import type { SetupGithubResult } from '../../githubSetup/setupGithub.ts';
import { t } from '../../i18n/translate.ts';
import type { CommandAction } from '../model/slashCommand.ts';

/** Brings the workflows into the repository, and proposes to open the pages with the other steps. */
export const setUpGithub: CommandAction = async ({ services: { config }, abortSignal }) => {
  const { setupGithub } = await import('../../githubSetup/setupGithub.ts');
  const result = await setupGithub({
    directory: config?.getTargetDir() ?? process.cwd(),
    proxy: config?.getProxy(),
    ...(abortSignal && { abortSignal }),
  }).catch(error => {
    // An abort has to come out as an abort: this throws the reason of the signal, and the error
    // below is left for real failures.
    abortSignal?.throwIfAborted();
    const reason = { error: getErrorMessage(error) };
    throw new Error(t('The GitHub workflows could not be set up: {{error}}', reason));
  });
  return {
    type: 'tool',
    toolName: ToolNames.SHELL,
    toolArgs: {
      description: t('Setting up GitHub Actions to triage issues and review PRs with Tarn.'),
      command: await buildSetupCommand(result),
      is_background: false,
    },
  };
};

/** Tells what was done, and opens the pages with the steps that are left. */
export async function buildSetupCommand(result: FinishedSetup): Promise<string> {
  const { getOpenUrlsCommands } = await import('../../githubSetup/setupGithub.ts');
  const links = onlyHttps(result);
  // The order counts, since the index of each open command picks its address here: readme first,
  // secrets second. A missing secrets address leaves an empty text in its place.
  const urls = [links.readmeUrl, links.secretsUrl ?? ''].map(quoteForShell);
  const steps = [
    'set -eEuo pipefail',
    `echo ${quoteForShell(describeSetup(result))}`,
    // Without a browser the addresses have to do.
    ...getOpenUrlsCommands(links).map((open, index) => `{ ${open} || echo ${urls[index]}; }`),
  ];
  // The parentheses make a subshell, so the `set` options do not stay behind in the shell that
  // runs this. `&&` stops at the first failed step, but an address that can not be opened is
  // printed instead and does not count as failed.
  return `(${steps.join(' && ')})`;
}

type FinishedSetup = Pick<SetupGithubResult, 'workflows' | 'readmeUrl' | 'secretsUrl' | 'warnings'>;

function describeSetup({ workflows, readmeUrl, warnings }: FinishedSetup): string {
  // Two workflows of which one has an error give a count of 1 and one extra line with the path and
  // the error.
  const failed = workflows.filter(({ error }) => error !== undefined);
  return [
    t(
      'Successfully downloaded {{count}} workflows and updated .gitignore. Follow the steps in {{url}} (skipping the /setup-github step) to complete setup.',
      { count: String(workflows.length - failed.length), url: readmeUrl },
    ),
    ...failed.map(({ path, error = '' }) =>
      t('{{path}} could not be downloaded: {{error}}', { path, error }),
    ),
    ...warnings,
  ].join('\n');
}

/** The addresses come from a release and from the remote of the repository. */
function onlyHttps({
  readmeUrl,
  secretsUrl,
}: FinishedSetup): Pick<SetupGithubResult, 'readmeUrl' | 'secretsUrl'> {
  // Gives undefined for an address that is missing, can not be parsed or is not https. Otherwise
  // it gives the address as `URL` writes it, not the text that came in.
  const parse = (url: string | undefined) => {
    const parsed = url && URL.canParse(url) ? new URL(url) : undefined;
    return parsed?.protocol === 'https:' ? parsed.href : undefined;
  };
  const secrets = parse(secretsUrl);
  const readme = parse(readmeUrl);
  // The readme is required, so a bad address ends the command. A bad secrets address is merely
  // left out.
  if (!readme) throw new Error(`Unexpected address: ${readmeUrl}`);
  return { readmeUrl: readme, ...(secrets && { secretsUrl: secrets }) };
}
