import type { IdeProcessInfo } from './ideProcess.ts';

export interface IdeInfo {
  name: string;
  /** For the user. */
  displayName: string;
}

export const IDE_DEFINITIONS = {
  devin: { name: 'devin', displayName: 'Devin' },
  replit: { name: 'replit', displayName: 'Replit' },
  cursor: { name: 'cursor', displayName: 'Cursor' },
  codespaces: { name: 'codespaces', displayName: 'GitHub Codespaces' },
  cloudshell: { name: 'cloudshell', displayName: 'Cloud Shell' },
  trae: { name: 'trae', displayName: 'Trae' },
  firebasestudio: { name: 'firebasestudio', displayName: 'Firebase Studio' },
  vscode: { name: 'vscode', displayName: 'VS Code' },
} as const satisfies Record<string, IdeInfo>;

type Environment = Readonly<Record<string, string | undefined>>;

/** Many editors are made of the same parts and tell themselves apart by a variable. */
export function detectIdeFromEnv(env: Environment = process.env): IdeInfo {
  if (env['__COG_BASHRC_SOURCED']) return IDE_DEFINITIONS.devin;
  if (env['REPLIT_USER']) return IDE_DEFINITIONS.replit;
  if (env['CURSOR_TRACE_ID']) return IDE_DEFINITIONS.cursor;
  if (env['CODESPACES']) return IDE_DEFINITIONS.codespaces;
  if (isCloudShell(env)) return IDE_DEFINITIONS.cloudshell;
  if (env['TERM_PRODUCT'] === 'Trae') return IDE_DEFINITIONS.trae;
  if (env['MONOSPACE_ENV']) return IDE_DEFINITIONS.firebasestudio;
  return IDE_DEFINITIONS.vscode;
}

/** Nothing when this is no editor's terminal. The companion's own word counts first. */
export function detectIde(
  ideProcess: IdeProcessInfo,
  ideInfo?: Partial<IdeInfo>,
  env: Environment = process.env,
): IdeInfo | undefined {
  const { name, displayName } = ideInfo ?? {};
  if (name && displayName) return { name, displayName };
  if (env['TERM_PROGRAM'] !== 'vscode') return undefined;
  return verifyVSCode(detectIdeFromEnv(env), ideProcess);
}

/** Others build editors from the same source, which set the same variables. */
function verifyVSCode(ide: IdeInfo, { command }: IdeProcessInfo): IdeInfo {
  if (ide.name !== IDE_DEFINITIONS.vscode.name || !command) return ide;
  return command.toLowerCase().includes('code') ? ide : { ...ide, displayName: 'the editor' };
}

function isCloudShell(env: Environment): boolean {
  return Boolean(env['EDITOR_IN_CLOUD_SHELL'] || env['CLOUD_SHELL']);
}
