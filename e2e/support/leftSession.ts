/**
 * Works in a window as a user does, goes on with a new session, and prints which services of the old
 * one are still reached from somewhere. The settings are those of the environment.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { loadCliConfig } from '@tarn-code/cli/config/cliConfig';
import { loadSettings } from '@tarn-code/cli/config/settings/settingsLoader';
import { followFooterFacts } from '@tarn-code/cli/ui/conversation/footerFacts';
import { InterfaceSession } from '@tarn-code/cli/ui/conversation/interfaceSession';
import { getServiceRows } from '@tarn-code/core/config/sessionServices';

export interface LeftSessionReport {
  left: string[];
  kept: string[];
}

const settings = loadSettings();
const parameters = { interactive: true, approvalMode: 'yolo' } as const;
const config = await loadCliConfig(settings, {}, { parameters });
const session = new InterfaceSession(
  { config, settings, args: {} },
  { leave: () => {}, enter: () => {} },
);
followFooterFacts(session);
await session.begin({ canScroll: false });
await config.startService('arenaManager');
await config.startService('workflowRunRegistry');
for (const prompt of process.argv.slice(2)) {
  await session.submit(prompt);
  while (isAtWork()) await wait(50);
}

const rows = getServiceRows().filter(([, { belongsTo }]) => belongsTo === 'session');
const names = [...rows.map(([name]) => name), 'fileHistoryService' as const];
const services = names.flatMap(name => {
  const service = config[name];
  return service ? [{ name, service: new WeakRef(service) }] : [];
});
await session.changeSession();

setFlagsFromString('--expose_gc');
const collectGarbage: () => void = runInNewContext('gc');
const findKept = () => {
  collectGarbage();
  return services.flatMap(({ name, service }) => (service.deref() ? [name] : []));
};
let kept = findKept();
// Timers and requests that are about to end may need a moment.
for (let attempt = 0; kept.length > 0 && attempt < 20; attempt++) {
  await wait(200);
  kept = findKept();
}
const report: LeftSessionReport = { left: services.map(({ name }) => name), kept };
process.stdout.write(`${JSON.stringify(report)}\n`);
await config.shutdown();
process.exit();

function isAtWork(): boolean {
  if (!session.turns.isIdle() || session.conversation.inbox.hasNextTurn()) return true;
  return config.getGoalRuntime()?.getSnapshot().goal?.status === 'active';
}
