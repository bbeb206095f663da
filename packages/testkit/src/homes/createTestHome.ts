import { execFileSync } from 'node:child_process';
import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';

/** A user with an empty home folder and one project, for a single test. */
export interface TestHome {
  home: string;
  /** `TARN_HOME`: settings, sessions and everything else the program keeps for its user. */
  tarnHome: string;
  project: string;
  /** The whole environment for a program: it leads to nothing of the real user's files. */
  env: Record<string, string>;
  /** Writes a file; relative paths begin in the project. An object is written as JSON. */
  write(path: string, content: string | object): void;
  read(path: string): string;
  /** Runs git in the project and gives its output. */
  git(...gitArguments: string[]): string;
  /** As if the user had said that the project can be trusted. */
  trustProject(): void;
  remove(): void;
}

export interface TestHomeOptions {
  /**
   * False: the project is a plain folder. Each session asks git about a repository, and an eighth of a short run
   * goes into that.
   */
  git?: boolean;
  /** False: nothing is set, not even what keeps the program from asking the model by itself. */
  defaults?: boolean;
  /** Begins with the files of this one. */
  from?: TestHome;
}

/**
 * In the environment of a program: it starts as users have it, and a small process waits for it. That
 * costs time and brings nothing to scenarios about other things.
 */
export const WITH_WAITING_PARENT = { TARN_CODE_NO_RELAUNCH: '' };

export function createTestHome({
  git: isRepository = true,
  defaults = true,
  from,
}: TestHomeOptions = {}): TestHome {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'tarn-')));
  const home = join(root, 'home');
  const tarnHome = join(home, '.tarn');
  const project = join(root, 'project');
  const env = createEnvironment(root, home, tarnHome);

  const write: TestHome['write'] = (path, content) => {
    const file = resolve(project, path);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content, null, 2));
  };
  const git: TestHome['git'] = (...gitArguments) =>
    execFileSync('git', gitArguments, { cwd: project, env, encoding: 'utf8', stdio: 'pipe' });

  for (const folder of [tarnHome, project, join(root, 'tmp')])
    mkdirSync(folder, { recursive: true });
  write(join(home, '.gitconfig'), GIT_SETTINGS);
  if (defaults) write(env['TARN_SYSTEM_DEFAULTS_PATH']!, SYSTEM_DEFAULTS);
  if (from) {
    cpSync(from.home, home, { recursive: true, verbatimSymlinks: true });
    cpSync(from.project, project, { recursive: true, verbatimSymlinks: true });
  } else if (isRepository) createRepository(join(project, '.git'));

  return {
    home,
    tarnHome,
    project,
    env,
    write,
    read: path => readFileSync(resolve(project, path), 'utf8'),
    git,
    trustProject: () => write(join(tarnHome, 'trusted-folders.json'), { [project]: 'TRUST' }),
    // Programs that are just ending may still write.
    remove: () => rmSync(root, { recursive: true, force: true, maxRetries: 5 }),
  };
}

/** Else each turn would lead to requests that no script expects. A test that wants them says so. */
const SYSTEM_DEFAULTS = { memory: { enableManagedAutoMemory: false } };

/** Without maintenance, for which each commit and fetch would start two more processes. */
const GIT_SETTINGS = `[user]
	name = Test User
	email = user@example.com
[init]
	defaultBranch = main
[maintenance]
	auto = false
`;

/** What `git init` leaves, but in no time: most tests have a project, and starting git takes longer. */
function createRepository(folder: string): void {
  for (const name of ['hooks', 'info', 'objects/info', 'objects/pack', 'refs/heads', 'refs/tags'])
    mkdirSync(join(folder, name), { recursive: true });
  writeFileSync(join(folder, 'HEAD'), 'ref: refs/heads/main\n');
  const settings = {
    repositoryformatversion: 0,
    filemode: process.platform !== 'win32',
    bare: false,
    logallrefupdates: true,
    ignorecase: ['win32', 'darwin'].includes(process.platform),
  };
  const lines = Object.entries(settings).map(([name, value]) => `\t${name} = ${value}\n`);
  writeFileSync(join(folder, 'config'), `[core]\n${lines.join('')}`);
}

function createEnvironment(root: string, home: string, tarnHome: string): Record<string, string> {
  const temporary = join(root, 'tmp');
  return {
    ...copyFromProcess(['PATH', 'SystemRoot', 'ComSpec', 'PATHEXT']),
    LANG: 'C.UTF-8',
    HOME: home,
    USERPROFILE: home,
    APPDATA: join(home, 'AppData', 'Roaming'),
    LOCALAPPDATA: join(home, 'AppData', 'Local'),
    TMPDIR: temporary,
    TEMP: temporary,
    TMP: temporary,
    GIT_CONFIG_GLOBAL: join(home, '.gitconfig'),
    GIT_CONFIG_NOSYSTEM: '1',
    TARN_HOME: tarnHome,
    TARN_CODE_NO_RELAUNCH: '1',
    TARN_SYSTEM_SETTINGS_PATH: join(root, 'system', 'settings.json'),
    TARN_SYSTEM_DEFAULTS_PATH: join(root, 'system', 'system-defaults.json'),
  };
}

function copyFromProcess(names: string[]): Record<string, string> {
  return Object.fromEntries(
    names.flatMap(name => (process.env[name] === undefined ? [] : [[name, process.env[name]]])),
  );
}
