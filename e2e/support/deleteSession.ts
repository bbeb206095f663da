/** Does what a command does that deletes a session and ends at once: `node deleteSession.mjs <id>`. */
import { loadCliConfig } from '@tarn-code/cli/config/cliConfig';
import { loadSettings } from '@tarn-code/cli/config/settings/settingsLoader';
import { fireSessionDeleteHook } from '@tarn-code/cli/hooks/sessionDeleteHook';
import { HookSystem } from '@tarn-code/core/hooks/hookSystem';
import { exitAfterCleanup } from '@tarn-code/core/runtime/exitCleanup';

const config = await loadCliConfig(loadSettings(), {});
config.hookSystem = new HookSystem(config);
fireSessionDeleteHook(config, process.argv[2] ?? '');
await exitAfterCleanup(0);
