import { execFileSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import { projectRoot } from './build/freshness.mjs';

/** What differs from the commit where this branch left `main`, committed or not. Without a `main`: from the last one. */
export function listChangedFiles() {
  const hasMain = readGit('for-each-ref', '--format=%(refname)', 'refs/heads/main').length > 0;
  const base = hasMain ? readGit('merge-base', 'HEAD', 'main') : ['HEAD'];
  return [
    ...readGit('diff', '--name-only', '--no-renames', '--diff-filter=d', '-z', ...base, '--'),
    ...readGit('ls-files', '--others', '--exclude-standard', '-z'),
  ];
}

export function listScenarios() {
  return readdirSync(join(projectRoot, 'e2e')).filter(name => name.endsWith('.test.ts'));
}

/**
 * Scenarios drive the built program, so no import tells which of them a source concerns. Their names do for most
 * sources: `serve-voice.test.ts` is for what has both words in its path, such as `packages/cli/src/serve/voice/`.
 *
 * @param {string[]} files
 * @param {string[]} scenarios
 * @returns {{ named: string[], withoutScenario: string[] }}
 */
export function findNamedScenarios(files, scenarios) {
  const sources = files.filter(file => /\.(?:[cm]?js|tsx?)$/.test(file) && !/\.test\./.test(file));
  const topics = scenarios.map(name => ({ name, words: readWords(basename(name, '.test.ts')) }));
  const found = sources.map(source => {
    // The first folder holds packages of all kinds.
    const words = readWords(source.slice(source.indexOf('/') + 1));
    return topics.filter(topic => topic.words.every(word => words.includes(word)));
  });
  return {
    named: [...new Set(found.flat().map(({ name }) => name))].sort(),
    withoutScenario: sources.filter((_, index) => found[index]?.length === 0),
  };
}

/** "sessionPicker" and "session-pickers" have the same words. */
function readWords(/** @type {string} */ name) {
  const words = name.split(/[^a-zA-Z\d]+|(?=[A-Z])/).filter(Boolean);
  return words.map(word => word.toLowerCase().replace(/s$/, ''));
}

function readGit(/** @type {string[]} */ ...gitArguments) {
  const output = execFileSync('git', gitArguments, { cwd: projectRoot, encoding: 'utf8' });
  return output.split(/[\0\n]/).filter(Boolean);
}
