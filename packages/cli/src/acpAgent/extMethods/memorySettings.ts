import { SETTINGS_EXT_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import { Storage } from '@tarn-code/core/config/storage/storage';
import {
  DEFAULT_CONTEXT_FILENAME,
  getAllMemoryFilenames,
  resolvePreferredMemoryFile,
} from '@tarn-code/core/memory/contextFiles/contextFileNames';
import { getAutoMemoryRoot } from '@tarn-code/core/memory/store/memoryPaths';
import { readMember } from '@tarn-code/core/utils/json/members';
import { SettingScope } from '../../config/settings/settings.ts';
import { getDefaultValue } from '../../config/settingsSchema/settingsSchema.ts';
import type { ExtHandlers } from './extHandler.ts';
import { readBoolean, readFolder, readRecord } from './requestFields.ts';
import { openSettings } from './settingsScopes.ts';

const SWITCHES = [
  ...(['enableManagedAutoMemory', 'enableManagedAutoDream', 'enableAutoSkill'] as const),
  ...(['autoSkillConfirm', 'enableTeamMemory', 'enableTeamMemorySync'] as const),
];

export const MEMORY_SETTINGS_HANDLERS: ExtHandlers = {
  [SETTINGS_EXT_METHODS.memoryRead]: async (_agent, params) => ({
    memory: normalizeTarnMemorySettings(openSettings(params).merged.memory),
  }),
  async [SETTINGS_EXT_METHODS.memoryWrite](_agent, params) {
    const settings = openSettings(params);
    const given = readRecord(params['memory'], 'memory');
    const writes = SWITCHES.filter(name => given[name] !== undefined).map(name => ({
      scope: SettingScope.User,
      key: `memory.${name}`,
      value: readBoolean(given[name], `memory.${name}`),
    }));
    settings.setValues(writes);
    return { memory: normalizeTarnMemorySettings(settings.merged.memory) };
  },
  async [SETTINGS_EXT_METHODS.memoryPaths](agent, params) {
    const cwd = readFolder(params);
    const names = getAllMemoryFilenames(agent.config);
    const [fallback = DEFAULT_CONTEXT_FILENAME] = names;
    const find = (folder: string) => resolvePreferredMemoryFile(folder, fallback, names);
    return {
      userMemoryFile: find(Storage.getGlobalTarnDir()),
      projectMemoryFile: find(cwd),
      autoMemoryDir: getAutoMemoryRoot(cwd),
    };
  },
};

/** Whatever is no yes or no counts as not set. */
export function normalizeTarnMemorySettings(given: unknown): Record<string, boolean> {
  return Object.fromEntries(
    SWITCHES.map(name => {
      const value = readMember(given, name);
      return [
        name,
        typeof value === 'boolean' ? value : getDefaultValue(`memory.${name}`) === true,
      ];
    }),
  );
}
