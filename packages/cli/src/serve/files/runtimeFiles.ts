import {
  type BridgeFileSystem,
  createBridgeFileSystemAdapter,
} from '@tarn-code/acp-bridge/client/fileSystemAdapter';
import { parseNewFileModePolicy } from './pathPolicy.ts';
import {
  createWorkspaceFileSystemFactory,
  type WorkspaceFileSystemFactory,
  type WorkspaceFilesOptions,
} from './workspaceFileSystem.ts';

export interface RuntimeFiles {
  clientFiles: WorkspaceFileSystemFactory;
  /**
   * Missing without trust: there clients may change nothing, but the user of a session may allow its agent
   * a change. So it writes by itself, as in the terminal.
   */
  agentFiles: BridgeFileSystem | undefined;
}

export function createRuntimeFiles(
  options: Omit<WorkspaceFilesOptions, 'newFileMode'>,
  env: NodeJS.ProcessEnv,
): RuntimeFiles {
  const decided = parseNewFileModePolicy(env, line => options.log.warn(line));
  const createFiles = (newFileMode = decided) =>
    createWorkspaceFileSystemFactory({ ...options, newFileMode: newFileMode ?? 'owner' });
  return {
    clientFiles: createFiles(),
    agentFiles: options.trusted
      ? createBridgeFileSystemAdapter(createFiles(decided ?? 'system'), {
          allowSameHostToolWritesOutsideWorkspace: true,
        })
      : undefined,
  };
}
