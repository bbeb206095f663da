/**
 * A program that asks to be started again: `node restarts.mjs <file> <code> <times>` writes one line
 * into the file at each start, and ends with the code as often as it is told, then with 0.
 */
import { appendFileSync, readFileSync } from 'node:fs';
import { relaunchOnExitCode, runProgramAgain } from '@tarn-code/cli/entry/relaunch';
import {
  exitForRelaunch,
  followWaitingParent,
  RELAUNCH_EXIT_CODE,
  UPDATE_RELAUNCH_EXIT_CODE,
} from '@tarn-code/cli/runtime/waitingParent';

const [file = '', code, times] = process.argv.slice(2);
if (!process.env['TARN_CODE_NO_RELAUNCH']) {
  await relaunchOnExitCode(() => runProgramAgain([]));
}
followWaitingParent();
appendFileSync(file, `${process.env['TARN_CODE_NO_RELAUNCH'] ?? 'clean'}\n`);
if (readFileSync(file, 'utf8').split('\n').length - 1 <= Number(times)) {
  const isUpdate = Number(code) === UPDATE_RELAUNCH_EXIT_CODE;
  await exitForRelaunch(isUpdate ? UPDATE_RELAUNCH_EXIT_CODE : RELAUNCH_EXIT_CODE);
}
