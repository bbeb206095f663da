/*
 * Checks which skills a `Config` counts as enabled, from its settings, the loaded extensions and
 * the state the extension manager gives. Each case runs twice, with the owning extension active
 * and then inactive.
 */
import { expect, test } from 'vitest';
import { Config } from '../config/config.ts';
import type { ConfigParameters } from '../config/parameters.ts';
import type { ExtensionRecord } from '../extensions/extensionRecord.ts';

function createConfig(parameters: ConfigParameters, records: ExtensionRecord[]): Config {
  const config = new Config(parameters);
  Object.assign(config, {
    extensionManager: {
      getLoadedExtensions: () => records,
      // `null` means the workspace has no say, so the default decides. `refused` is on by default,
      // yet its `false` wins.
      getExtensionSkillState: (_id: string, name: string) => ({
        defaultEnabled: name !== 'quiet',
        workspaceEnabled: name === 'refused' ? false : null,
      }),
    },
  });
  return config;
}

const tools: ExtensionRecord = {
  id: 'x',
  name: 'tools',
  path: '/x',
  isActive: true,
  contextFiles: [],
  config: { name: 'tools' },
  skills: ['build', 'quiet', 'refused', 'wanted'].map(name => ({ name, filePath: `/x/${name}` })),
};

// `unknown` is named by the enabling setting, but no extension owns it, so it stays off. ` Off `
// matches `off` after trimming and lowering the case.
test.each([
  ['build', 'extension', true],
  ['quiet', 'extension', false],
  ['refused', 'extension', false],
  ['wanted', 'extension', true],
  ['unknown', 'extension', false],
  [' Off ', 'project', false],
  ['on', 'project', true],
])('skill %j of level %s is enabled: %s', (name, level, expected) => {
  const parameters = {
    disabledSkillNames: ['off'],
    enabledSkillNamesProvider: () => ['wanted', 'unknown'],
  };
  const skill = { name, level, extensionName: 'tools', filePath: `/x/${name}` };
  expect(createConfig(parameters, [tools]).isSkillEnabled(skill)).toBe(expected);
  const inactive = createConfig(parameters, [{ ...tools, isActive: false }]);
  expect(inactive.isSkillEnabled(skill)).toBe(expected && level !== 'extension');
});
