import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { WORKSPACE_EVENTS } from '@tarn-code/acp-bridge/events/eventTypes';
import {
  getContextFilePath,
  writeWorkspaceContextFile,
} from '@tarn-code/core/memory/contextFiles/contextFileWriter';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { RequestError } from '../../http/requestParsing.ts';
import { publicErrorMessage } from '../../services/memory/memoryFailureText.ts';
import { listMemoryFiles, verifyParentPostOpen } from '../../services/memory/memoryFiles.ts';
import {
  type MemoryScope,
  type MemoryTaskKind,
  type MemoryTaskRequest,
  memoryLane,
  type PublicMemoryTask,
  type WorkspaceRememberTaskLane,
} from '../../services/memory/memoryTaskLane.ts';
import { onWorkspace, type WorkspaceCall } from '../onWorkspace.ts';

const CHANGES = { isStrict: true, needsTrust: true };

/** What the agent is to remember, without a conversation. */
export function registerWorkspaceMemory(routes: ServeRoutes): void {
  onWorkspace(routes, 'get', '/memory', {}, ({ runtime }) => listMemoryFiles(runtime.workspaceCwd));
  onWorkspace(routes, 'post', '/memory', CHANGES, writeContextFile);
  onWorkspace(routes, 'get', '/memory/tasks/:taskId', {}, ({ runtime, params, clientId }) => {
    const task = memoryLane(runtime).get(params['taskId'] ?? '', clientId);
    if (task) return task;
    throw new ServeError('There is no such memory task', {
      status: 404,
      code: 'memory_task_not_found',
    });
  });
  onWorkspace(routes, 'post', '/memory/remember', CHANGES, call => {
    const content = readLimitedText(call, 'content', MAX_CONTENT_CHARS);
    const { contextMode = 'workspace' } = call.body;
    if (contextMode !== 'workspace') {
      throw new RequestError('`contextMode` must be "workspace"', 'invalid_context_mode');
    }
    const scope = readScope(call);
    return createTask(call, 'remember', (lane, request) =>
      lane.enqueueRemember({ ...request, content, contextMode, scope }),
    );
  });
  onWorkspace(routes, 'post', '/memory/forget', CHANGES, call => {
    const query = readLimitedText(call, 'query', MAX_QUERY_CHARS);
    const scope = readScope(call);
    return createTask(call, 'forget', (lane, request) =>
      lane.enqueueForget({ ...request, query, scope }),
    );
  });
  onWorkspace(routes, 'post', '/memory/dream', CHANGES, call =>
    createTask(call, 'dream', (lane, request) => lane.enqueueDream(request)),
  );
}

/** The work comes after the answer: clients ask for the task until it is done. */
async function createTask(
  { runtime, response, clientId, assertOpen }: WorkspaceCall,
  kind: MemoryTaskKind,
  enqueue: (lane: WorkspaceRememberTaskLane, request: MemoryTaskRequest) => PublicMemoryTask,
): Promise<PublicMemoryTask> {
  const lane = memoryLane(runtime);
  // A full queue needs no agent to say so.
  lane.assertCapacity(kind);
  const isAvailable = await runtime.bridge.isWorkspaceMemoryRememberAvailable();
  assertOpen();
  if (!isAvailable) {
    const code = 'managed_memory_unavailable';
    throw new ServeError(publicErrorMessage(code, kind), { status: 409, code });
  }
  const task = enqueue(lane, { originatorClientId: clientId, assertOpen });
  response.status(202);
  return task;
}

async function writeContextFile(call: WorkspaceCall) {
  const { runtime, body, clientId, assertOpen } = call;
  const { mode = 'append', scope = 'workspace', content } = body;
  if (mode !== 'append' && mode !== 'replace') {
    throw new RequestError('`mode` must be "append" or "replace"', 'invalid_mode');
  }
  if (scope !== 'workspace' && scope !== 'global') {
    throw new RequestError('`scope` must be "workspace" or "global"', 'invalid_scope');
  }
  if (typeof content !== 'string' || content.length > MAX_FILE_CHARS) {
    throw new RequestError(
      `\`content\` must be a text of at most ${MAX_FILE_CHARS} characters`,
      'invalid_content',
    );
  }
  const projectRoot = runtime.workspaceCwd;
  const { filePath, bytesWritten, changed } = await writeWorkspaceContextFile({
    scope,
    projectRoot,
    mode,
    content,
    async assertCanCommit() {
      assertOpen();
      if (scope === 'workspace') {
        await verifyParentPostOpen(getContextFilePath(scope, projectRoot), projectRoot);
        assertOpen();
      }
    },
  });
  if (changed) {
    runtime.bridge.publishWorkspaceEvent({
      type: WORKSPACE_EVENTS.memoryChanged,
      data: { scope, filePath, mode, bytesWritten },
      originatorClientId: clientId,
    });
  }
  return { ok: true, filePath, bytesWritten, mode };
}

function readLimitedText({ body }: WorkspaceCall, name: string, limit: number): string {
  const text = body[name];
  if (typeof text === 'string' && text.trim() !== '' && text.length <= limit) return text.trim();
  throw new RequestError(
    `\`${name}\` must be a text of at most ${limit} characters`,
    `invalid_${name}`,
  );
}

function readScope({ body: { scope } }: WorkspaceCall): MemoryScope | undefined {
  if (scope === undefined || scope === 'project' || scope === 'user') return scope;
  throw new RequestError('`scope` must be "project" or "user"', 'invalid_scope');
}

const MAX_CONTENT_CHARS = 20_000;
const MAX_QUERY_CHARS = 2_000;
const MAX_FILE_CHARS = 1024 * 1024;
