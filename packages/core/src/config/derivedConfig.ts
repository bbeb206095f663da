// leaf
import type { FileDiscoveryService } from '../files/fileDiscoveryService.ts';
import type { WorkspaceContext } from '../files/workspaceContext.ts';
import type { Config } from './config.ts';

/** Replacements for getters, methods or fields of the same name. */
export type ConfigOverrides = Partial<Config>;

/**
 * A config that answers like its base, as the base is at that moment, but for what it replaces. It
 * is no copy: what is assigned to it stays with it, and a change made in place to something it reads
 * through the base, such as a map, changes the base.
 */
export function deriveConfig(base: Config, overrides: ConfigOverrides = {}): Config {
  const derived: Config = Object.create(base);
  for (const [name, value] of Object.entries(overrides)) {
    if (value !== undefined) replaceMember(derived, name, value);
  }
  Object.defineProperty(derived, DERIVED, { value: true });
  return derived;
}

export function isDerivedConfig(config: object): boolean {
  return DERIVED in config;
}

/** The config from which this one is derived in the end, or this one itself. */
export function getSessionConfig(config: Config): Config {
  let session = config;
  while (Object.hasOwn(session, DERIVED)) session = Object.getPrototypeOf(session);
  return session;
}

export interface WorkspaceOptions {
  customIgnoreFiles?: readonly string[];
}

export interface AgentWorkspaceOptions extends WorkspaceOptions {
  getPlanFilePath?: () => string;
}

/** For a subagent that works in a folder of its own. */
export function deriveAgentConfig(
  base: Config,
  workingDirectory: string,
  options: AgentWorkspaceOptions = {},
): { config: Config; fileService: FileDiscoveryService; workspaceContext: WorkspaceContext } {
  const { fileService, workspaceContext } = base.createWorkspaceServices(workingDirectory, options);
  const getDirectory = () => workingDirectory;
  const config = deriveConfig(base, {
    getTargetDir: getDirectory,
    getCwd: getDirectory,
    getWorkingDir: getDirectory,
    getProjectRoot: getDirectory,
    getFileService: () => fileService,
    getWorkspaceContext: () => workspaceContext,
    // Some methods read the fields: both must name the same folder.
    targetDir: workingDirectory,
    cwd: workingDirectory,
    fileDiscoveryService: fileService,
    workspaceContext,
  });
  if (options.getPlanFilePath) replaceMember(config, 'getPlanFilePath', options.getPlanFilePath);
  return { config, fileService, workspaceContext };
}

export function deriveWorktreeConfig(
  base: Config,
  worktreePath: string,
  { customIgnoreFiles }: WorkspaceOptions = {},
): Config {
  return deriveAgentConfig(base, worktreePath, { customIgnoreFiles }).config;
}

function replaceMember(config: Config, name: string, value: unknown): void {
  Object.defineProperty(config, name, {
    value,
    writable: true,
    configurable: true,
    enumerable: true,
  });
}

const DERIVED = Symbol('derived config');
