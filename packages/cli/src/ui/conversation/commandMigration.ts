import { existsSync } from 'node:fs';
import { Storage } from '@tarn-code/core/config/storage/storage';
import type { InterfaceSession } from './interfaceSession.ts';

/** Looks once whether the user has commands in the older form, and offers to write them anew. */
export async function offerCommandMigration(session: InterfaceSession): Promise<void> {
  const { config } = session.starting;
  const places = [
    // Nothing of a project is changed that the user has not said yes to.
    { scope: 'workspace', folder: config.getStorage().getProjectCommandsDir() },
    { scope: 'user', folder: Storage.getUserCommandsDir() },
  ].filter(
    ({ scope, folder }) =>
      existsSync(folder) && (scope === 'user' || config.isTrustedFolder() === true),
  );
  if (places.length === 0) return;
  const { detectTomlCommands, mayOfferMigration } = await import(
    '../../slashCommands/loaders/commandMigration.ts'
  );
  const found = await Promise.all(
    places.map(async ({ scope, folder }) =>
      (await detectTomlCommands(folder)).map(path => ({ scope, path })),
    ),
  );
  const tomlFiles = found.flat();
  if (tomlFiles.length === 0 || !(await mayOfferMigration())) return;
  session.requests.send({
    type: 'open_dialog',
    isUnasked: true,
    request: { dialog: 'command-migration', parameters: { tomlFiles } },
  });
}
