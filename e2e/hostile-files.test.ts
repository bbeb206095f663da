// A folder that somebody was handed may hold things in the places of files that never end.
import { execFileSync } from 'node:child_process';
import { mkdirSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { createTestHome } from '@tarn-code/testkit/homes/createTestHome';
import { startModelServer } from '@tarn-code/testkit/modelServer/startModelServer';
import { describe, expect, test } from 'vitest';
import { startPipedTarn } from './support/runTarn.ts';

/** All that the program reads in a project without being asked to. */
const PLACES = [
  '.tarnignore',
  '.aiignore',
  '.gitignore',
  '.env',
  '.tarn/.env',
  '.tarn/settings.json',
  '.tarn/settings.json.orig',
  '.tarn/rules/rule.md',
  '.tarn/output-styles/style.md',
  '.tarn/commands/command.md',
  '.tarn/skills/skill/SKILL.md',
  '.tarn/agents/agent.md',
  '.lsp.json',
  '.mcp.json',
  'package.json',
  'TARN.md',
  'TARN.local.md',
  'AGENTS.md',
  'imported.md',
];
const GIT_PLACES = [
  '.git/HEAD',
  '.git/config',
  '.git/index',
  '.git/commondir',
  '.git/info/exclude',
];

/** Some are only read when others are as they should be. */
const GROUPS = [[...PLACES, ...GIT_PLACES], ['.git'], ['.git/index', 'imported.md']];

type Plant = (path: string) => void;

const plants: Record<string, Plant> = {
  'named pipes': path => execFileSync('mkfifo', [path]),
  'endless devices': path => symlinkSync('/dev/zero', path),
  folders: path => mkdirSync(path),
  'files of many gigabytes': path => {
    writeFileSync(path, '');
    truncateSync(path, 64 * 1024 ** 3);
  },
};

const LIMIT_MS = 30_000;

describe.skipIf(process.platform === 'win32')('in the places of files', () => {
  const cases = Object.keys(plants).flatMap(kind =>
    GROUPS.flatMap(places => [false, true].map(isTrusted => ({ kind, isTrusted, places }))),
  );
  test.each(cases)(
    '$kind do not hold up a request ($places.length places, trusted: $isTrusted)',
    async ({ kind, isTrusted, places }) => {
      const home = createTestHome();
      const model = await startModelServer([{ text: 'Still here.' }]);
      try {
        if (isTrusted) home.trustProject();
        home.write('TARN.md', '@imported.md');
        for (const place of places) {
          const path = join(home.project, place);
          rmSync(path, { recursive: true, force: true });
          mkdirSync(dirname(path), { recursive: true });
          plants[kind]?.(path);
        }
        // In a process of its own, the program would outlive the one that is killed.
        const env = { ...model.env, TARN_CODE_NO_RELAUNCH: '1' };
        const run = startPipedTarn(['-p', 'hello'], { home, env });
        // A synchronous read would let no other signal through.
        const limit = setTimeout(() => run.process.kill('SIGKILL'), LIMIT_MS);
        const result = await run.ended;
        clearTimeout(limit);
        expect(result).toMatchObject({ code: 0, signal: null, stdout: 'Still here.\n' });
      } finally {
        await model.close();
        home.remove();
      }
    },
  );
});
