/*
 * Checks how rules decide for a path, how a workspace gets its status from the switch, the editor
 * and the rules file, and how new rules are saved. The first tests hand a config straight to
 * `resolveTrustDecision`, with real folders where links or repositories matter. The later ones go
 * through the rules file in the test home, where what was loaded earlier and what is on the disk
 * now can differ.
 */
import { mkdirSync, statSync, symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { ideContextStore } from '@tarn-code/core/ide/ideContextStore';
import { FatalConfigError } from '@tarn-code/core/utils/errors/fatalErrors';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { afterEach, describe, expect, test } from 'vitest';
import {
  getWorkspaceTrustStatus,
  isWorkspaceTrusted,
  loadTrustedFolders,
  rereadTrustedFolders,
} from './trustedFolders.ts';
import { resolveTrustDecision, type TrustConfig } from './trustRules.ts';

const files = useTestHome();
// The store is shared by the tests here; a verdict left in it could decide the next one.
afterEach(() => ideContextStore.clear());

// Folders are compared by whole names, so "/w" doesn't cover "/wide". TRUST_SIBLINGS on "/w/a" has
// "/w" as its root, which covers "/w/b" but not "/v". In the case with the long name the roots are
// "/w" and "/w/b", so the no is closer; in the next one both are "/w", and the no wins the tie.
test.each<[TrustConfig, string, boolean | undefined]>([
  [{ '/w': 'TRUST' }, '/w/a/b', true],
  [{ '/w': 'TRUST' }, '/wide', undefined],
  [{ '/w': 'TRUST', '/w/a': 'DO_NOT_TRUST' }, '/w/a/b', false],
  [{ '/w': 'DO_NOT_TRUST', '/w/a': 'TRUST' }, '/w/a', true],
  [{ '/w/a': 'TRUST_SIBLINGS' }, '/w/b', true],
  [{ '/w/a': 'TRUST_SIBLINGS' }, '/v', undefined],
  // A no to one folder means it, also beside a sibling with a longer name.
  [{ '/w/long-name': 'TRUST_SIBLINGS', '/w/b': 'DO_NOT_TRUST' }, '/w/b', false],
  [{ '/w/a': 'TRUST_SIBLINGS', '/w': 'DO_NOT_TRUST' }, '/w/b', false],
  // The files of a pull request are the work of others.
  [{ '/w': 'TRUST' }, '/w/.tarn/worktrees/login', true],
  [{ '/w': 'TRUST' }, '/w/.tarn/worktrees/pr-42', undefined],
  [{ '/w': 'TRUST' }, '/w/.tarn/worktrees/pr-42/.tarn/worktrees/x', undefined],
  [{ '/w': 'TRUST' }, '/w/.tarn/tmp/review-pr-42/src', undefined],
  [{ '/w': 'TRUST' }, '/w/.tarn/tmp/review-pr-42.scratch-a', undefined],
  [{ '/w': 'DO_NOT_TRUST' }, '/w/.tarn/worktrees/pr-42', false],
  [{ '/w/.tarn/worktrees/pr-42': 'TRUST' }, '/w/.tarn/worktrees/pr-42/src', true],
])('%j decides for %s: %s', (config, path, expected) => {
  expect(resolveTrustDecision(config, path)).toBe(expected);
});

test('a rule counts for the folder and for links to it, either way', () => {
  const link = join(files.home, 'link');
  symlinkSync(files.project, link);
  expect(resolveTrustDecision({ [files.project]: 'DO_NOT_TRUST' }, link)).toBe(false);
  expect(resolveTrustDecision({ [link]: 'TRUST' }, files.project)).toBe(true);
  // The link's long name makes its rule no closer than the one for the folder inside.
  const inner = join(files.project, 'i');
  mkdirSync(inner);
  // The link's own path is far longer than that of the inner folder. Rules are ranked by the
  // length of the real path, where the inner folder is the longer one and its no wins.
  const longLink = join(files.home, 'l'.repeat(200));
  symlinkSync(files.project, longLink);
  const rules: TrustConfig = { [longLink]: 'TRUST', [inner]: 'DO_NOT_TRUST' };
  expect(resolveTrustDecision(rules, join(longLink, 'i'))).toBe(false);
});

test("a yes to a repository is none to a stranger's that is cloned into it", () => {
  const clone = join(files.project, 'ref/other');
  // A submodule: its `.git` is a file that points into the git data of the project around it, so
  // it belongs to that project.
  const module = join(files.project, 'module');
  files.write(join(clone, '.git/HEAD'), 'ref: refs/heads/main');
  files.write(join(module, '.git'), 'gitdir: ../.git/modules/module');
  // The second repository, beside the project, has the same layout. It is needed further down,
  // when the module's `.git` is made to point there.
  for (const folder of [files.project, join(files.home, 'apart')]) {
    files.write(join(folder, '.git/HEAD'), 'ref: refs/heads/main');
    files.write(join(folder, '.git/modules/module/HEAD'), 'ref: refs/heads/main');
  }
  const decide = (config: TrustConfig) =>
    [clone, join(clone, 'src'), module].map(folder => resolveTrustDecision(config, folder));
  expect(decide({ [files.project]: 'TRUST' })).toEqual([undefined, undefined, true]);
  // Only TRUST looks for inner clones. A yes to the siblings takes them in, and so does a no.
  expect(decide({ [files.project]: 'TRUST_SIBLINGS' })).toEqual([true, true, true]);
  expect(decide({ [files.project]: 'DO_NOT_TRUST' })).toEqual([false, false, false]);
  // No repository was set up in the parent folder, so a yes there has no repository of its own
  // that a clone could be foreign to.
  expect(decide({ [dirname(files.project)]: 'TRUST' })).toEqual([true, true, true]);
  // The module lies beside the clone, so no rule covers it.
  expect(decide({ [clone]: 'TRUST' })).toEqual([true, true, undefined]);

  // A link of the project into the clone, and a clone whose `.git` lies elsewhere.
  const link = join(files.project, 'link');
  // The target must exist, or the link couldn't be followed and would pass for a folder of the
  // project.
  mkdirSync(join(clone, 'src'));
  symlinkSync(join(clone, 'src'), link);
  // Now the module's git data lies outside of the project, which makes it a clone like any other.
  files.write(join(module, '.git'), `gitdir: ${join(files.home, 'apart/.git')}`);
  const ofOthers = [link, module].map(it => resolveTrustDecision({ [files.project]: 'TRUST' }, it));
  expect(ofOthers).toEqual([undefined, undefined]);
  // The rule's real folder lies in the clone itself, so the clone isn't foreign to it.
  expect(resolveTrustDecision({ [link]: 'TRUST' }, link)).toBe(true);
});

// The outer and the inner repository may be of different kinds; a clone is to be found by the
// marker of its own system.
test.each([
  ['.git/HEAD', '.hg/requires'],
  ['.hg/requires', '.git/HEAD'],
  ['.jj/repo/store/type', '.git/HEAD'],
  ['.git/HEAD', '.svn/wc.db'],
])('a yes to a repository with %s is none to a clone with %s', (own, ofOthers) => {
  const clone = join(files.project, 'ref/other');
  files.write(join(files.project, own), 'ref: refs/heads/main');
  files.write(join(clone, ofOthers), 'ref: refs/heads/main');
  const config: TrustConfig = { [files.project]: 'TRUST' };
  // The folder `ref` merely holds the clone and still belongs to the project. The stop comes at
  // the clone, and holds for folders below it.
  const decisions = [join(files.project, 'ref'), join(clone, 'src')].map(folder =>
    resolveTrustDecision(config, folder),
  );
  expect(decisions).toEqual([true, undefined]);
});

describe('trust status', () => {
  // Undecided is an empty result, not a no. With the switch off, a rules file that can't be parsed
  // doesn't change the status.
  test('without a file nothing is decided; with the feature off everything is trusted', () => {
    expect(isWorkspaceTrusted({}, undefined, files.project)).toEqual({});
    files.write(files.trustedFoldersFile, 'broken');
    const off = { security: { folderTrust: { enabled: false } } };
    expect(getWorkspaceTrustStatus(off, files.project)).toMatchObject({
      folderTrustEnabled: false,
      effective: { state: 'trusted', source: 'disabled' },
    });
  });

  test('a broken file stops every decision that needs it', () => {
    // An array is valid JSON, but holds no rules by folder.
    files.write(files.trustedFoldersFile, '[]');
    // Asked twice on purpose: the second call must throw as well, not take the failed read for an
    // empty set of rules.
    const ask = () => isWorkspaceTrusted({}, undefined, files.project);
    expect(ask).toThrow(FatalConfigError);
    expect(ask).toThrow(
      `Error in ${files.trustedFoldersFile}: Trusted folders file is not a valid JSON object.\nPlease fix the configuration file and try again.`,
    );
  });

  test('the editor decides for the current folder only', () => {
    files.trustProject();
    // The editor says no while the file says yes, so each result shows which of the two was asked.
    // Without a folder the question is about the current one; the project's folder is another.
    ideContextStore.set({ workspaceState: { isTrusted: false } });
    expect(isWorkspaceTrusted({})).toEqual({ isTrusted: false, source: 'ide' });
    expect(isWorkspaceTrusted({}, undefined, files.project)).toEqual({
      isTrusted: true,
      source: 'file',
    });
  });
});

describe('recording a rule', () => {
  test('keeps comments and what others have written since', () => {
    // Loaded before the other rule is written. Saving must therefore start from the text on the
    // disk, or "/other" and its comment would be lost.
    const folders = loadTrustedFolders();
    files.write(files.trustedFoldersFile, '{\n  "/other": "DO_NOT_TRUST" // never\n}\n');
    folders.setValue(files.project, 'TRUST');
    folders.setValue('/third', 'TRUST');

    expect(files.read(files.trustedFoldersFile)).toContain('// never');
    // The mask drops the bits for the file type and leaves the permissions: read and write for the
    // owner, nothing for others.
    expect(statSync(files.trustedFoldersFile).mode & 0o777).toBe(0o600);
    // New rules go to the end, and the rule of the other writer shows up in the loaded object too.
    expect(folders.rules.map(({ path }) => path)).toEqual(['/other', files.project, '/third']);
    expect(isWorkspaceTrusted({}, undefined, files.project).isTrusted).toBe(true);
  });

  test('what another window has decided counts for the next session', () => {
    files.trustProject();
    expect(isWorkspaceTrusted({}, undefined, files.project).isTrusted).toBe(true);
    files.write(files.trustedFoldersFile, { [files.project]: 'DO_NOT_TRUST' });
    // Stands for the start of the next session, which reads the file anew.
    rereadTrustedFolders();
    expect(isWorkspaceTrusted({}, undefined, files.project).isTrusted).toBe(false);
  });

  test('never overwrites a file that does not parse', () => {
    const folders = loadTrustedFolders();
    // Cut off before the closing brace, as by an edit that isn't finished. A save that took this
    // for an empty file would wipe out the user's no to "/x".
    files.write(files.trustedFoldersFile, '{ "/x": "DO_NOT_TRUST" ');
    expect(() => folders.setValue('/y', 'TRUST')).toThrow(FatalConfigError);
    expect(files.read(files.trustedFoldersFile)).toBe('{ "/x": "DO_NOT_TRUST" ');
  });
});
