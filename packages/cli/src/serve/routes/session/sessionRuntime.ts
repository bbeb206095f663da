import { SESSION_META_KEYS } from '@tarn-code/acp-bridge/protocol/metaKeys';
import { APPROVAL_MODES, ApprovalMode } from '@tarn-code/core/config/approvalMode';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { getLanguageSettingsOptions } from '../../../i18n/detectLanguage.ts';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { type ParsedBody, RequestError } from '../../http/requestParsing.ts';
import type { SessionCall } from '../../sessions/sessionGuards.ts';
import { parseOptionalText } from '../../sessions/sessionRequestParsing.ts';
import { changeMetadata } from '../../sessions/storedMetadata.ts';
import { createVirtualSubagentSessionId } from '../../sessions/subagents/virtualSessionIds.ts';
import { resetSessionWorktree } from '../../sessions/worktreeReset.ts';
import {
  assertModeFitsTrust,
  UntrustedWorkspaceError,
} from '../../workspaces/untrustedWorkspace.ts';
import { isPortableAbsolutePath } from '../../workspaces/workspaceResolvers.ts';
import { onSession } from './onSession.ts';

/** How a session works, where, and under which name. */
export function registerSessionRuntime(routes: ServeRoutes): void {
  const { change, act } = onSession(routes);

  change('post', '/model', call => {
    const modelId = requireText(call.body, 'modelId');
    return call.runtime.bridge.setSessionModel(
      call.sessionId,
      { ...call.body, modelId },
      call.context,
    );
  });

  change('post', '/config-option', async ({ runtime, sessionId, body }) => {
    if (body['configId'] !== 'reasoning_effort') {
      throw new RequestError('`configId` must be reasoning_effort');
    }
    const value = requireText(body, 'value');
    const persist = parseFlag(body, 'persist');
    const { configOptions, _meta } = await runtime.bridge.setSessionConfigOption(sessionId, {
      configId: 'reasoning_effort',
      value,
      ...(persist && { _meta: { [SESSION_META_KEYS.persistReasoningSelection]: true } }),
    });
    const persisted = readMember(_meta, SESSION_META_KEYS.reasoningSelectionPersisted) === true;
    return { configOptions, persisted };
  });

  change('post', '/approval-mode', call => {
    const { mode, ...options } = parseApprovalModeChange(call.body);
    const { trusted, workspaceCwd } = call.runtime;
    if (options.persist && !trusted) throw new UntrustedWorkspaceError(workspaceCwd);
    assertModeFitsTrust(call.runtime, mode);
    return call.runtime.bridge.setSessionApprovalMode(call.sessionId, mode, options, call.context);
  });

  change('post', '/language', call => {
    const request = parseLanguageChange(call.body);
    return call.runtime.bridge.setSessionLanguage(call.sessionId, request, call.context);
  });

  change('patch', '/metadata', changeMetadata);

  act('/cd', async call => {
    const path = call.body['path'];
    if (typeof path !== 'string' || !isPortableAbsolutePath(path)) {
      throw new RequestError('`path` is required and must be an absolute path', 'invalid_path');
    }
    const result = await call.runtime.bridge.changeSessionCwd(
      call.sessionId,
      { path },
      call.context,
    );
    call.assertOpen();
    return result;
  });

  act('/worktree/reset', call =>
    resetSessionWorktree(routes.daemon, call, { discard: parseFlag(call.body, 'discard') }),
  );

  act('/fork', forkAgent);

  change('post', '/branch', ({ runtime, sessionId, body, context }) => {
    const name = parseOptionalText(body, 'name');
    // Clients name the field also when they mean the end of the conversation.
    const atRecordId =
      body['atRecordId'] === null ? undefined : parseOptionalText(body, 'atRecordId');
    return runtime.bridge.branchSession(sessionId, { name, atRecordId }, context);
  });
  change('post', '/side-task', ({ runtime, sessionId, body, context }) => {
    const name = parseOptionalText(body, 'name');
    return runtime.bridge.createSideTaskSession(sessionId, { name }, context);
  });
}

/** An agent in the background, which begins with what the session knows. */
async function forkAgent(call: SessionCall): Promise<object> {
  const { runtime, sessionId, body, response } = call;
  const directive = body['directive'];
  if (typeof directive !== 'string' || !directive.trim()) {
    throw new RequestError(
      '`directive` is required and must be a non-empty string',
      'missing_directive',
    );
  }
  const { context } = call;
  const result = await runtime.bridge.launchSessionForkAgent(sessionId, { directive }, context);
  const taskId = readText(result, 'taskId');
  try {
    call.assertOpen();
  } catch (error) {
    // Nobody would ever learn of it.
    if (taskId !== undefined) {
      const task = { taskId, taskKind: 'agent' } as const;
      await runtime.bridge.cancelSessionTask(sessionId, task, context).catch(() => {});
    }
    throw error;
  }
  response.status(202);
  // Under this id, clients watch it like a session.
  return taskId === undefined
    ? result
    : { ...result, sessionId: createVirtualSubagentSessionId(sessionId, taskId) };
}

function parseApprovalModeChange(body: ParsedBody) {
  const mode = APPROVAL_MODES.find(each => each === body['mode']);
  if (!mode) {
    throw new RequestError(
      '`mode` is required and must be one of the allowed values',
      'invalid_approval_mode',
      { allowed: APPROVAL_MODES },
    );
  }
  const persist = parseFlag(body, 'persist', 'invalid_persist_flag');
  const { planMode } = body;
  if (planMode === undefined) return { mode, persist };
  if (typeof planMode === 'boolean' && mode !== ApprovalMode.PLAN) {
    return { mode, persist, planMode };
  }
  throw new RequestError(
    '`planMode` must be a boolean with a non-plan execution mode',
    'invalid_plan_mode',
  );
}

function parseLanguageChange(body: ParsedBody) {
  const allowed = getLanguageSettingsOptions().map(({ value }) => value);
  const language = allowed.find(each => each === body['language']);
  if (language === undefined) {
    throw new RequestError(
      `\`language\` is required and must be one of: ${allowed.join(', ')}`,
      'invalid_language',
      { allowed },
    );
  }
  return {
    language,
    syncOutputLanguage: parseFlag(body, 'syncOutputLanguage', 'invalid_sync_flag'),
  };
}

function requireText(body: ParsedBody, name: string): string {
  const value = body[name];
  if (typeof value === 'string' && value) return value;
  throw new RequestError(`\`${name}\` is required and must be a non-empty string`);
}

function parseFlag(body: ParsedBody, name: string, code?: string): boolean {
  const value = body[name];
  if (value === undefined || typeof value === 'boolean') return value ?? false;
  throw new RequestError(`\`${name}\` must be a boolean when provided`, code);
}
