import { join } from 'node:path';
import { afterEach, beforeEach } from 'vitest';
import { createTestHome, type TestHome } from './createTestHome.ts';

/** The files from which settings come. */
export interface SettingsHome
  extends Pick<TestHome, 'home' | 'project' | 'write' | 'read' | 'trustProject'> {
  userFile: string;
  workspaceFile: string;
  trustedFoldersFile: string;
}

/** For code that reads the environment of its own process: a new home for each test of the file. */
export function useTestHome(): SettingsHome {
  let current: TestHome | undefined;
  let environment: NodeJS.ProcessEnv = {};

  beforeEach(() => {
    current = createTestHome({ defaults: false });
    environment = { ...process.env };
    // A line on its way to the log would make the home again after its removal.
    replaceEnvironment({ ...current.env, TARN_DEBUG_LOG_FILE: 'off' });
  });
  afterEach(() => {
    replaceEnvironment(environment);
    current?.remove();
  });

  const now = () => {
    if (!current) throw new Error('The home exists only while a test runs.');
    return current;
  };
  return {
    get home() {
      return now().home;
    },
    get project() {
      return now().project;
    },
    get userFile() {
      return join(now().tarnHome, 'settings.json');
    },
    get workspaceFile() {
      return join(now().project, '.tarn', 'settings.json');
    },
    get trustedFoldersFile() {
      return join(now().tarnHome, 'trusted-folders.json');
    },
    write: (path, content) => now().write(path, content),
    read: path => now().read(path),
    trustProject: () => now().trustProject(),
  };
}

function replaceEnvironment(environment: NodeJS.ProcessEnv): void {
  for (const name of Object.keys(process.env)) {
    if (!(name in environment)) delete process.env[name];
  }
  Object.assign(process.env, environment);
}
