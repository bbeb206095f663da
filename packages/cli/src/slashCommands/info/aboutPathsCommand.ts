/*
 * Collects where the files of a session, its project and its user lie, and answers with one text
 * in three sections. The newest request log is looked up first, since that takes an asynchronous
 * search; the other values are put in while the sections are built. For a log that is switched
 * off, the entry says how to switch it on.
 */
import { Storage } from '@tarn-code/core/config/storage/storage';
import { resolveOpenAILogDir } from '@tarn-code/core/engine/transport/requestCapture';
import { isDebugLogFileEnabled } from '@tarn-code/core/log/debugLogger';
import {
  getSystemSettingsPath,
  getUserSettingsPath,
  getWorkspaceSettingsPath,
} from '../../config/settings/settingsPaths.ts';
import { t } from '../../i18n/translate.ts';
import { failWith, inform } from '../model/answers.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import { findLatestOpenAILogForSession } from '../shared/requestLogs.ts';
import { formatSessionPathInfo } from '../shared/sessionPathInfo.ts';

/** Where the files lie that belong to this session, to the project and to the user. */
export const aboutPaths: CommandAction = async ({ services: { config } }) => {
  // The session and project paths come from the config, so without one the command ends here and
  // shows no section at all.
  if (!config) return failWith(t('The session is still starting.'));
  const storage = config.getStorage();
  const sessionId = config.getSessionId();
  const { enableOpenAILogging, openAILoggingDir } = config.getModelsConfig().getGenerationConfig();
  const logs = resolveOpenAILogDir(openAILoggingDir, config.getTargetDir());
  // Searched for even when logging is off, so a log from a time when it was on is still shown.
  const newestLog = await findLatestOpenAILogForSession(logs, sessionId);
  // Used only if no log was found: it names the folder when logging is on, and the setting when it
  // is off.
  const withoutLog = enableOpenAILogging
    ? t('none yet, in {{folder}}', { folder: logs })
    : t('off; "enableOpenAILogging" in "model.generationConfig" switches it on');
  const entry = (label: string, value: string) => ({ label, value });
  return inform(
    formatSessionPathInfo({
      sections: [
        {
          title: t('Session'),
          entries: [
            entry(t('Transcript'), config.getTranscriptPath()),
            entry(
              t('Debug log'),
              isDebugLogFileEnabled()
                ? Storage.getDebugLogPath(sessionId)
                : t('off; TARN_DEBUG_LOG_FILE=1 switches it on'),
            ),
            entry(t('Newest request log'), newestLog ?? withoutLog),
          ],
        },
        {
          title: t('Project'),
          entries: [
            entry(t('Folder'), config.getTargetDir()),
            entry(t('Settings'), getWorkspaceSettingsPath(config.getTargetDir())),
            entry(t('Sessions and state'), storage.getProjectDir()),
          ],
        },
        {
          title: t('User'),
          entries: [
            entry(t('Folder'), Storage.getGlobalTarnDir()),
            entry(t('Settings'), getUserSettingsPath()),
            entry(t('Settings of the administrator'), getSystemSettingsPath()),
          ],
        },
      ],
    }),
  );
};
