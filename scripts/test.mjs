// npm test: all that must hold, with the counting line last. npm run check: its quick half, and with `-- --related`
// also the tests that are near to what has changed.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { projectRoot } from './build/freshness.mjs';
import { installWhenNeeded } from './install.mjs';
import { findNamedScenarios, listChangedFiles, listScenarios } from './relatedTests.mjs';

const quick = process.argv.includes('--quick');
const resultFolder = join(projectRoot, 'build', 'test-results');
/** @type {string[]} */
const failedStages = [];

installWhenNeeded();

const checks = [
  runStage('types', 'node_modules/typescript/bin/tsc'),
  // Only its code knows what a browser has.
  runStage('page', 'node_modules/typescript/bin/tsc', '-p', 'packages/cli/src/webShell'),
  runStage('lint', 'node_modules/@biomejs/biome/bin/biome', 'check', '--error-on-warnings'),
  runStage('imports', 'scripts/runTs.mjs', 'scripts/checks/checkImports.ts'),
  runStage('reach', 'scripts/runTs.mjs', 'scripts/checks/checkReach.ts'),
  runStage('texts', 'scripts/runTs.mjs', 'scripts/checks/checkTranslations.ts'),
  runStage('guide', 'scripts/runTs.mjs', 'scripts/checks/writeSettingsGuide.ts'),
];
if (quick) {
  await Promise.all(checks);
  if (process.argv.includes('--related')) await runRelatedTests();
} else {
  rmSync(resultFolder, { recursive: true, force: true });
  mkdirSync(resultFolder, { recursive: true });
  const build = runStage('build', 'scripts/build/prepareScenarios.mjs');
  await Promise.all([...checks, build, runTests('unit')]);
  // Alone, because scenarios watch real programs. Without a build they fail and say so.
  await runTests('e2e');
}

const outcomes = quick ? [] : ['unit', 'e2e'].flatMap(readResults).flatMap(outcomesOfFile);
const passed = outcomes.filter(each => each === 'passed').length;
const failed = outcomes.filter(each => each === 'failed').length;
const skipped = outcomes.length - passed - failed;
if (!quick && passed + failed === 0) failedStages.push('no test ran');

if (failedStages.length > 0) {
  console.log(`\nFailed: ${failedStages.join(', ')}`);
  process.exitCode = 1;
}
if (!quick) console.log(`Tests: ${passed} passed, ${failed} failed, ${skipped} skipped`);

/**
 * Runs a Node.js program, then prints its name and duration, and all it said if it failed.
 *
 * @param {string} name
 * @param {string[]} command
 * @returns {Promise<void>}
 */
function runStage(name, ...command) {
  const startedAt = performance.now();
  const child = spawn(process.execPath, command, {
    cwd: projectRoot,
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  /** @type {Buffer[]} */
  const output = [];
  child.stdout.on('data', chunk => output.push(chunk));
  child.stderr.on('data', chunk => output.push(chunk));
  return new Promise((resolve, reject) => {
    child.on('error', reject);
    child.on('close', status => {
      const seconds = ((performance.now() - startedAt) / 1000).toFixed(1);
      console.log(`${name.padEnd(8)} ${seconds.padStart(5)} s  ${status === 0 ? 'ok' : 'FAILED'}`);
      if (status !== 0) {
        failedStages.push(name);
        console.log(`\n${Buffer.concat(output).toString().trim()}\n`);
      }
      resolve();
    });
  });
}

/** @param {'unit' | 'e2e'} project */
function runTests(project) {
  const reporters = ['--reporter=default', '--reporter=json'];
  const results = `--outputFile.json=${join(resultFolder, `${project}.json`)}`;
  const command = ['node_modules/vitest/vitest.mjs', 'run', '--project', project];
  return runStage(project, ...command, ...reporters, results);
}

/** Says what it runs and what it leaves to `npm test`. */
async function runRelatedTests() {
  const changed = listChangedFiles();
  if (changed.length === 0) return console.log('\nNothing has changed, so no test is related.');
  const { named, withoutScenario } = findNamedScenarios(changed, listScenarios());
  const scenarios = named.map(name => `e2e/${name}`);
  await runRelated('unit', changed);
  await runRelated('e2e', [...changed.filter(file => file.startsWith('e2e/')), ...scenarios]);
  console.log(
    '\nScenarios were chosen by their names. Only `npm test` runs all that a change can break.',
  );
  if (withoutScenario.length > 0) {
    console.log(`No scenario is named after:\n  ${withoutScenario.join('\n  ')}`);
  }
}

/**
 * Runs the tests that import one of the files, or are one. They name themselves.
 *
 * @param {'unit' | 'e2e'} project
 * @param {string[]} files
 */
async function runRelated(project, files) {
  if (files.length === 0) return;
  console.log(`\nRelated tests: ${project}`);
  const command = ['node_modules/vitest/vitest.mjs', 'related', '--run', '--project', project];
  const child = spawn(process.execPath, [...command, ...files], {
    cwd: projectRoot,
    stdio: 'inherit',
  });
  const [status] = await once(child, 'close');
  if (status !== 0) failedStages.push(project);
}

/**
 * @typedef {{ status: string, assertionResults: { status: string }[] }} FileResults
 * @param {string} project
 * @returns {FileResults[]}
 */
function readResults(project) {
  try {
    return JSON.parse(readFileSync(join(resultFolder, `${project}.json`), 'utf8')).testResults;
  } catch {
    return []; // The stage ended before it wrote any, and is among the failed ones.
  }
}

/** @param {FileResults} file */
function outcomesOfFile(file) {
  const outcomes = file.assertionResults.map(test => test.status);
  // A file may fail as a whole, as when an import is missing, and then it has no failed test.
  const failedAsWhole = file.status === 'failed' && !outcomes.includes('failed');
  return failedAsWhole ? [...outcomes, 'failed'] : outcomes;
}
