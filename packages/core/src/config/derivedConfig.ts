/** Nothing here names the type `Config`, so that files of every level may use it. */
import type { FileDiscoveryService } from '../files/fileDiscoveryService.ts';
import type { WorkspaceContext } from '../files/workspaceContext.ts';

/**
 * A config that answers like its base, as the base is at that moment, but for what it replaces:
 * getters, methods or fields of the same name. It is no copy: what is assigned to it stays with it,
 * and a change made in place to something it reads through the base, such as a map, changes the base.
 */
export function deriveConfig<Base extends Host, Host extends object = Base>(
  base: Base,
  overrides: NoInfer<Partial<Host>> = {},
): Base {
  return derive(base, overrides);
}

export function isDerivedConfig(config: object): boolean {
  return DERIVED in config;
}

/** The config from which this one is derived in the end, or this one itself. */
export function getSessionConfig<Base extends object>(config: Base): Base {
  let session = config;
  while (Object.hasOwn(session, DERIVED)) session = Object.getPrototypeOf(session);
  return session;
}

/** What a config for another folder replaces, and where it gets its view of the files from. */
export interface FolderConfig {
  targetDir: string;
  fileDiscoveryService: FileDiscoveryService | undefined;
  workspaceContext: WorkspaceContext;
  getTargetDir(): string;
  getProjectRoot(): string;
  getPlanFilePath(): string;
  getFileService(): FileDiscoveryService;
  getWorkspaceContext(): WorkspaceContext;
  createWorkspaceServices(
    directory: string,
    options?: WorkspaceOptions,
  ): { fileService: FileDiscoveryService; workspaceContext: WorkspaceContext };
}

export interface WorkspaceOptions {
  customIgnoreFiles?: readonly string[];
}

export interface AgentWorkspaceOptions extends WorkspaceOptions {
  getPlanFilePath?: () => string;
}

/** For a subagent that works in a folder of its own. */
export function deriveAgentConfig<Base extends FolderConfig>(
  base: Base,
  workingDirectory: string,
  options: AgentWorkspaceOptions = {},
): { config: Base; fileService: FileDiscoveryService; workspaceContext: WorkspaceContext } {
  const { fileService, workspaceContext } = base.createWorkspaceServices(workingDirectory, options);
  const getDirectory = () => workingDirectory;
  const overrides: Partial<FolderConfig> = {
    getTargetDir: getDirectory,
    getProjectRoot: getDirectory,
    getFileService: () => fileService,
    getWorkspaceContext: () => workspaceContext,
    // Some methods read the fields: both must name the same folder.
    targetDir: workingDirectory,
    fileDiscoveryService: fileService,
    workspaceContext,
    ...(options.getPlanFilePath && { getPlanFilePath: options.getPlanFilePath }),
  };
  return { config: derive(base, overrides), fileService, workspaceContext };
}

export function deriveWorktreeConfig<Base extends FolderConfig>(
  base: Base,
  worktreePath: string,
  { customIgnoreFiles }: WorkspaceOptions = {},
): Base {
  return deriveAgentConfig(base, worktreePath, { customIgnoreFiles }).config;
}

/**
 * For an agent that works in its parent's folders. It stays there when the parent goes on somewhere else:
 * all that it knows are paths of this place.
 */
export function deriveStayingConfig<Base extends FolderConfig>(
  base: Base,
  options: WorkspaceOptions = {},
): Base {
  const { config, workspaceContext } = deriveAgentConfig(base, base.getTargetDir(), options);
  for (const folder of base.getWorkspaceContext().getDirectories()) {
    workspaceContext.addDirectory(folder);
  }
  return config;
}

function derive<Base extends object>(base: Base, overrides: object): Base {
  const derived: Base = Object.create(base);
  for (const [name, value] of Object.entries(overrides)) {
    if (value === undefined) continue;
    Object.defineProperty(derived, name, {
      value,
      writable: true,
      configurable: true,
      enumerable: true,
    });
  }
  Object.defineProperty(derived, DERIVED, { value: true });
  return derived;
}

const DERIVED = Symbol('derived config');
