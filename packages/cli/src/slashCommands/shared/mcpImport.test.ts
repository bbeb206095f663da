/*
 * Runs the import against files in a test home and checks both the returned result and what ends
 * up in the settings files. The helper loads the settings afresh on each run, so a later run sees
 * what an earlier one has written. The single test builds on this: the import for the user comes
 * first, and the one for the project follows with the same files.
 */
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { loadSettings } from '../../config/settings/settingsLoader.ts';
import { importClaudeMcpServers, type McpImportScope } from './mcpImport.ts';

const home = useTestHome();

/**
 * A fixed platform and an empty env make the desktop file resolve below `.config` on every
 * machine. Imported servers are cut down to their names for comparison.
 */
function run(scope: McpImportScope) {
  const settings = loadSettings(home.project);
  const result = importClaudeMcpServers({
    source: 'all',
    scope,
    settings,
    cwd: home.project,
    homeDir: home.home,
    platform: 'linux',
    env: {},
  });
  const { imported, skipped, withoutSecrets, errors } = result;
  return { imported: imported.map(({ name }) => name), skipped, withoutSecrets, errors };
}

test('takes what is new, changes nothing that is there, and names what it left', () => {
  home.trustProject();
  // No source file exists yet, which is not an error.
  expect(run('user')).toEqual({ imported: [], skipped: [], withoutSecrets: [], errors: [] });
  home.write(home.userFile, { mcpServers: { mine: { command: 'old' } } });
  home.write(join(home.home, '.claude.json'), {
    mcpServers: { mine: { command: 'new' }, web: { type: 'http', url: 'https://h' }, odd: 'x' },
    projects: { [home.project]: { mcpServers: { team: { command: 't', env: { KEY: 's' } } } } },
  });
  // A blank file must be passed over without a parse error.
  home.write(join(home.home, '.claude', 'settings.json'), ' \n');
  home.write(
    join(home.home, '.config/Claude/claude_desktop_config.json'),
    '{"mcpServers":{"web":{"command":"d"},"constructor":{"command":"c"}}}',
  );
  // `web` stands in two sources. Claude Code is read first and wins, so the one from Claude
  // Desktop is skipped.
  expect(run('user')).toEqual({
    imported: ['web'],
    skipped: [
      { name: 'mine', source: 'Claude Code', reason: 'already-exists' },
      { name: 'web', source: 'Claude Desktop', reason: 'already-exists' },
      { name: 'constructor', source: 'Claude Desktop', reason: 'reserved-name' },
    ],
    withoutSecrets: [],
    errors: [expect.stringContaining('server "odd" is not an object - skipped')],
  });
  expect(JSON.parse(home.read(home.userFile)).mcpServers).toEqual({
    mine: { command: 'old' },
    web: { httpUrl: 'https://h' },
  });
  // The skipped list isn't empty in this run, so only the members of interest are matched.
  expect(run('project')).toMatchObject({ imported: ['team'], withoutSecrets: ['team'] });
  expect(home.read(home.workspaceFile)).not.toContain('KEY');
});
