import { existsSync } from 'node:fs';
import { SessionService } from '@tarn-code/core/sessions/store/sessionService';
import { takeBackEnvironment } from '../config/environment/environmentFiles.ts';
import { runInRuntimeFolder } from '../config/runtimeFolder.ts';
import { loadSettings } from '../config/settings/settingsLoader.ts';
import { setLanguageAsync } from '../i18n/setLanguage.ts';
import { askForSessionFolder } from '../ui/dialogs/sessions/askForSessionFolder.tsx';
import { prepareTheme } from '../ui/themes/prepareTheme.ts';

/**
 * A session can only go on in its project. Offers to go there when that is not the folder in which the
 * user has started the program. False when he does not want to.
 */
export async function goToFolderOfSession(sessionId: string): Promise<boolean> {
  const cwd = process.cwd();
  const { merged } = loadSettings(cwd);
  // The variables of this folder are none of the next one's.
  takeBackEnvironment();
  const folder = await runInRuntimeFolder(merged, cwd, async () => {
    const service = new SessionService(cwd);
    const isHere = (await service.getSessionLocation(sessionId)) !== undefined;
    return isHere ? undefined : service.findFolderOfSession(sessionId);
  });
  // Without the folder there is nothing to offer, and the start says why it fails.
  if (folder === undefined || !existsSync(folder)) return true;
  await setLanguageAsync(merged.general?.language);
  await prepareTheme(merged);
  if (!(await askForSessionFolder(folder))) return false;
  process.chdir(folder);
  return true;
}
