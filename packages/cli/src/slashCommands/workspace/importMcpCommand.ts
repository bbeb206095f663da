/*
 * Brings MCP servers from another program's settings into those of the user or of the project, and
 * answers with what came over and what did not. The typed words become a source and a scope, or a
 * text that ends the command before anything is touched. With a loaded config the import runs as
 * the save step of a settings change; without one it is called directly. Both ways end in the same
 * formatted result, and what is thrown on either becomes an error message.
 */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { changeSettings } from '../../config/watchers/changeSettings.ts';
import { t } from '../../i18n/translate.ts';
import { makeVisibleLine } from '../../text/visibleText.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import {
  importClaudeMcpServers,
  type McpImportResult,
  type McpImportScope,
  type McpImportSource,
} from '../shared/mcpImport.ts';

export const importMcp: CommandAction = async ({ services, executionPolicy, ui }, args) => {
  const fail = (content: string) => ({ type: 'message', messageType: 'error', content }) as const;
  const given = parseArguments(args);
  // Has to come before the check for a string, because 'help' is one too and would otherwise be
  // shown as an error.
  if (given === 'help') return { type: 'message', messageType: 'info', content: getUsage() };
  if (typeof given === 'string') return fail(`${given}\n\n${getUsage()}`);
  const { scope } = given;
  // Only an explicit false refuses. Without a policy, or with the flag unset, the project import
  // goes on.
  if (scope === 'project' && executionPolicy?.allowWorkspaceSettingsWrite === false) {
    return fail(t('Project configuration imports are not available in this session.'));
  }
  // What belongs to the whole machine is not meant for one project, unless somebody says so.
  const source = given.source ?? (scope === 'project' ? 'claude-code' : 'all');
  try {
    const { settings, config } = services;
    const cwd = config?.getTargetDir() ?? process.cwd();
    // A function, so that nothing is imported until it is called: at once without a config,
    // otherwise inside `save`.
    const take = () => importClaudeMcpServers({ source, scope, settings, cwd });
    if (!config) return { type: 'message', messageType: 'info', content: formatResult(take()) };
    let result: McpImportResult | undefined;
    const frontEnd = {
      notify: (type: 'info' | 'warning', text: string) => ui.addItem({ type, text }, Date.now()),
      reloadCommands: ui.reloadCommands,
    };
    await changeSettings({ config, settings, args: {} }, frontEnd, {
      scope: scope === 'user' ? 'User' : 'Workspace',
      keys: ['mcpServers'],
      save: () => {
        result = take();
      },
    });
    // Still undefined if `changeSettings` came back without calling `save`; then there is nothing
    // to report.
    if (!result) return undefined;
    return { type: 'message', messageType: 'info', content: formatResult(result) };
  } catch (error) {
    return fail(
      error instanceof Error
        ? error.message
        : t('Import failed: {{error}}', { error: getErrorMessage(error) }),
    );
  }
};

interface ImportArguments {
  source?: McpImportSource;
  scope: McpImportScope;
}

/** A text is what is wrong with them. */
function parseArguments(args: string): ImportArguments | string {
  // The source stays open here, because its default depends on the scope: no words at all give
  // 'all' for the user, `--scope project` alone gives 'claude-code'.
  const result: ImportArguments = { scope: 'user' };
  // Splitting at "=" too makes `--scope=project` and `--scope project` the same two words. The
  // filter drops the empty strings that blanks at the ends leave.
  const words = args.split(/[\s=]+/).filter(Boolean);
  for (let word = words.shift(); word !== undefined; word = words.shift()) {
    if (['help', '--help', '-h'].includes(word)) return 'help';
    if (word === '--scope') {
      // Takes the value off the list, so the loop does not see it as a source. At the end of the
      // input it is undefined and fails the check below.
      const scope = words.shift();
      if (scope !== 'user' && scope !== 'project') return t('--scope is either user or project.');
      result.scope = scope;
      continue;
    }
    const source = SOURCES.find(each => each === word);
    if (!source) return t('Unknown argument: {{word}}', { word });
    // A later source replaces an earlier one: `claude-code all` gives 'all'.
    result.source = source;
  }
  return result;
}

const SOURCES: readonly McpImportSource[] = ['claude-code', 'claude-desktop', 'all'];

function getUsage(): string {
  return `${t('Usage')}: /import-mcp [claude-code|claude-desktop|all] [--scope user|project]`;
}

function formatResult(result: McpImportResult): string {
  const { imported, skipped, withoutSecrets, errors } = result;
  const reasons = {
    'already-exists': t('the name is taken'),
    'reserved-name': t('the name can not be used'),
  };
  const list = (names: readonly string[]) => names.join(', ');
  const lines = [
    imported.length > 0
      ? t('Imported: {{names}}', { names: list(imported.map(({ name }) => name)) })
      : t('No new tool servers were found.'),
    ...skipped.map(({ name, source, reason }) =>
      t('Skipped {{name}} of {{source}}: {{reason}}', { name, source, reason: reasons[reason] }),
    ),
    ...(withoutSecrets.length > 0
      ? [
          t(
            'Others read the settings of the project, so variables and headers were left out of: {{names}}',
            { names: list(withoutSecrets) },
          ),
        ]
      : []),
    ...errors,
  ];
  // Applied to each line before the join, so that the breaks between the lines are not handed to
  // it.
  return lines.map(makeVisibleLine).join('\n');
}
