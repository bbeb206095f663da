/** Picks a session as the start of the interface does, and prints its id. */
import { loadSettings } from '@tarn-code/cli/config/settings/settingsLoader';
import { chooseResumedSession } from '@tarn-code/cli/entry/resumeChoice';
import { exitAfterCleanup } from '@tarn-code/core/runtime/exitCleanup';

const id = await chooseResumedSession(loadSettings().merged, '', true);
if (id !== undefined) process.stdout.write(`picked ${id}\r\n`);
await exitAfterCleanup(0);
