/** Loads the texts that instruct the model from the files of user and project. */

import { homedir } from 'node:os';
import { isSameStyleName } from '../engine/outputStyles/builtInStyles.ts';
import type { OutputStyle } from '../engine/outputStyles/outputStyle.ts';
import {
  describeStyleSources,
  loadOutputStyleCatalog,
} from '../engine/outputStyles/styleCatalog.ts';
import type { ExtensionRecord } from '../extensions/extensionRecord.ts';
import type { FileDiscoveryService } from '../files/fileDiscoveryService.ts';
import type { WorkspaceContext } from '../files/workspaceContext.ts';
import type { HookSystem } from '../hooks/hookSystem.ts';
import { explainClosedFile } from '../permissions/deniedReads.ts';
import type { PermissionManager } from '../permissions/permissionManager.ts';
import { realpathNearestExisting } from '../utils/paths/symlinks.ts';
import { ConditionalRules } from './contextFiles/conditionalRules.ts';
import { rememberContextFileNames } from './contextFiles/contextFileNames.ts';
import { loadServerHierarchicalMemory } from './contextFiles/contextLoader.ts';

/** What the texts ask of a session. */
export interface InstructedSession {
  /** There once the context files are loaded. */
  conditionalRules: ConditionalRules | undefined;
  /** Texts for the user. */
  warnings: string[];
  getTargetDir(): string;
  getProjectRoot(): string;
  getWorkspaceContext(): WorkspaceContext;
  getFileService(): FileDiscoveryService;
  getContextFileNames(): readonly string[];
  getActiveExtensions(): readonly ExtensionRecord[];
  /**
   * Three answers: undefined means that the user has not decided, and loading treats it like true.
   * Only false changes what is loaded.
   */
  isTrustedFolder(): boolean | undefined;
  getMemoryImportFormat(): 'tree' | 'flat';
  getContextRuleExcludes(): readonly string[];
  getBareMode(): boolean;
  isSafeMode(): boolean;
  /**
   * Undefined when the session has no hooks; loading then goes on without notices.
   */
  getHookSystem(): HookSystem | undefined;
  getOutputStyleName(): string;
  getPermissionManager(): PermissionManager | undefined;
}

/** Gives the text that goes with every request, and keeps the rules for single files ready. */
export async function loadUserMemory(config: InstructedSession): Promise<string> {
  const workspace = config.getWorkspaceContext();
  const folder = config.getTargetDir();
  const fileNames = config.getContextFileNames();
  rememberContextFileNames(fileNames);
  // The arguments go by position: the main folder, the further workspace folders, files, extension
  // texts, trust, import format, excluded rules, then options. The initial directories are
  // filtered out of the second, so that it holds only what was added to the workspace.
  const memory = await loadServerHierarchicalMemory(
    // The home folder may be reached through a link.
    realpathNearestExisting(folder) === realpathNearestExisting(homedir()) ? '' : folder,
    workspace.getDirectories().filter(each => !workspace.isInitialDirectory(each)),
    config.getFileService(),
    config.getActiveExtensions().flatMap(extension => extension.contextFiles),
    // Texts may come in while the user has not decided about the folder. Only a no keeps them out.
    config.isTrustedFolder() !== false,
    config.getMemoryImportFormat(),
    config.getContextRuleExcludes(),
    {
      fileNames,
      // Asked for context files and for what they import. A reason both keeps the file out and
      // becomes the warning, so the user learns which rule did it; undefined lets the file in.
      isDenied: (filePath, isImported) => {
        const reason = explainClosedFile(config, filePath, isImported);
        if (reason !== undefined) warnOnce(config, `${filePath} is left out. ${reason}`);
        return reason !== undefined;
      },
      onTooLong: filePath =>
        warnOnce(
          config,
          `${filePath} is left out: the context files are too long to go with every request. Shorten this one, and let it name files that are read when they are needed.`,
        ),
      implicitDiscovery: !config.getBareMode() && !config.isSafeMode(),
      loadReason: config.conditionalRules ? 'refresh' : 'session_start',
      // Hooks hear of each notice with its load reason. The early return spares the call when no
      // hook listens for this event.
      onInstructionsLoaded: async notice => {
        const hooks = config.getHookSystem();
        if (!hooks?.hasHooksForEvent('InstructionsLoaded')) return;
        const { filePath, memoryType, loadReason, triggerFilePath, parentFilePath } = notice;
        const origin = { triggerFilePath, parentFilePath };
        await hooks.fireInstructionsLoadedEvent(filePath, memoryType, loadReason, origin);
      },
    },
  );
  // Set only after the load has succeeded, because its presence makes the next load report
  // "refresh" instead of "session_start". If the first load throws, the next one still counts as
  // the start. Later loads keep the same object and give it the new rules.
  config.conditionalRules ??= new ConditionalRules();
  config.conditionalRules.setRules(memory.conditionalRules, memory.projectRoot);
  return memory.content;
}

/** The files are read again and again. */
function warnOnce({ warnings }: InstructedSession, text: string): void {
  // Compares the whole text. Two files left out for the same reason both get a warning, since the
  // path is part of it; the same file on a later load gets none.
  if (!warnings.includes(text)) warnings.push(text);
}

/**
 * Gathers the styles from their sources at each call, then picks the first whose name counts as
 * the same as the configured one: "Calm" finds calm.md. Undefined tells the caller that no style
 * fits, and the warning names the one that was asked for.
 */
export async function loadOutputStyle(config: InstructedSession): Promise<OutputStyle | undefined> {
  const catalog = await loadOutputStyleCatalog(describeStyleSources(config));
  const name = config.getOutputStyleName();
  const chosen = catalog.find(style => isSameStyleName(style.name, name));
  if (!chosen) config.warnings.push(`There is no output style "${name}". The default one is used.`);
  return chosen;
}
