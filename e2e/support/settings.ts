import { loadSettings } from '@tarn-code/cli/config/settings/settingsLoader';
import { SettingsWatcher } from '@tarn-code/cli/config/watchers/settingsWatcher';

/** Drives the settings of one folder from outside: `node settings.mjs <action> <folder> ...`. */
const [action, folder = '.', ...rest] = process.argv.slice(2);

switch (action) {
  case 'load':
    printLoaded();
    break;
  case 'write':
    writeKeys(rest[0] ?? '', Number(rest[1]));
    break;
  case 'watch':
    await watch();
    break;
  case 'time':
    printTimeOfLoading();
    break;
  default:
    throw new Error(`Unknown action: ${action}`);
}

function print(value: unknown): void {
  process.stdout.write(`${JSON.stringify(value)}\n`);
}

function printLoaded(): void {
  const { merged, isTrusted, migrationWarnings } = loadSettings(folder);
  print({ merged, isTrusted, migrationWarnings, env: process.env });
}

function writeKeys(prefix: string, count: number): void {
  const settings = loadSettings(folder);
  for (let i = 0; i < count; i++)
    settings.setValue('User', `agents.modelGrades.${prefix}${i}`, 'm');
}

/** Prints each batch of events, and the deny rules on each line of input, until input ends. */
async function watch(): Promise<void> {
  const settings = loadSettings(folder);
  const watcher = new SettingsWatcher(settings);
  watcher.addChangeListener(events => print(events));
  await watcher.startWatching();
  print('watching');
  for await (const line of process.stdin) {
    if (String(line).startsWith('write')) settings.setValue('User', 'ui.theme', 'own');
    print(settings.merged);
  }
  // Nothing is stopped here: the watcher must not keep the process alive.
}

/**
 * The shortest time in milliseconds, after the first loads have warmed up the process: all others
 * also tell what else the machine did.
 */
function printTimeOfLoading(): void {
  const times = Array.from({ length: 101 }, () => {
    const start = performance.now();
    loadSettings(folder);
    return performance.now() - start;
  });
  print(Math.min(...times.slice(50)));
}
