import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync } from 'node:fs';
import { createTestHome } from '@tarn-code/testkit/homes/createTestHome';
import { expect, onTestFinished, test } from 'vitest';
import { buildSetupCommand } from './setupGithubCommand.ts';

test.skipIf(process.platform !== 'linux')(
  'the steps that are left are shown, and no address runs a program',
  async () => {
    const home = createTestHome({ git: false });
    onTestFinished(home.remove);
    home.write('xdg-open', '#!/bin/sh\necho "opened $1"\n');
    chmodSync(`${home.project}/xdg-open`, 0o755);
    // One of the two workflows failed, so the count is 1. The apostrophe in its error tests the
    // quoting.
    const command = await buildSetupCommand({
      workflows: [{ path: 'a.yml' }, { path: 'b.yml', error: "it's gone" }],
      warnings: [],
      readmeUrl: 'https://github.com/a/b#start',
      secretsUrl: 'https://github.com/a/$(touch${IFS}pwned)/settings',
    });
    // Throws when bash ends with an error, so the exit code is tested too. The project folder
    // stands first in PATH, so the script written above is found before a real `xdg-open`.
    const output = execFileSync('bash', ['-c', command], {
      cwd: home.project,
      encoding: 'utf8',
      env: { PATH: `${home.project}:${process.env['PATH']}` },
    });
    expect(output).toContain('Successfully downloaded 1 workflows');
    expect(output).toContain("b.yml could not be downloaded: it's gone");
    expect(output).toContain('opened https://github.com/a/b#start\nopened https://github.com/a/$(');
    // The substitution in the secrets address would have created this file in the working folder.
    expect(existsSync(`${home.project}/pwned`)).toBe(false);
    const link = { workflows: [], warnings: [], readmeUrl: 'javascript:alert(1)' };
    await expect(buildSetupCommand(link)).rejects.toThrow('Unexpected address');
  },
);
