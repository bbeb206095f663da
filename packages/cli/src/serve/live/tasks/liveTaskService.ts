/**
 * What the agent of a call can do with other sessions. A text on the screen or a voice in a video may have
 * asked for it, so nothing that is started here does more than the user is asked for.
 */
import type { LiveTaskToolName } from '@tarn-code/acp-bridge/protocol/bridgeOptions';
import {
  ApprovalMode,
  isStricterMode,
  readApprovalMode,
} from '@tarn-code/core/config/approvalMode';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { ServeDaemon } from '../../app/serveDaemon.ts';
import { conversationRuntime } from '../../conversations/conversationRuntime.ts';
import { standaloneSessions } from '../../conversations/standaloneSessionService.ts';
import { dispatchPrompt } from '../../sessions/dispatchPrompt.ts';
import { limitApprovalMode } from '../../sessions/limitApprovalMode.ts';
import { admitPrompt } from '../../sessions/promptAdmission.ts';
import { findSessionOwner } from '../../sessions/sessionOwner.ts';
import { storedSessions } from '../../sessions/storedSessions.ts';
import {
  isInternalWorkspaceRuntime,
  type WorkspaceRuntime,
} from '../../workspaces/workspaceRuntime.ts';
import { isReservedLiveSessionSource, isSessionActive } from '../liveSessionSource.ts';
import { listThreads, threadSummary, UNTRUSTED_DATA_NOTICE } from './threadListing.ts';
import { readLastRecords, toTurns } from './threadReading.ts';
import { encodeCursor, waitForThreads } from './threadWaiting.ts';
import { latestToolMarker } from './toolMarkers.ts';

type Arguments = Readonly<Record<string, unknown>>;

/**
 * `handle` is the way in for each tool: it checks the caller before anything is read or started.
 * The arguments come from a model, so the methods check them themselves and throw messages that it
 * can act on.
 */
export class LiveTaskService {
  private readonly daemon: ServeDaemon;
  private readonly waitTimeoutMs: number;

  constructor(daemon: ServeDaemon, waitTimeoutMs = WAIT_TIMEOUT_MS) {
    this.daemon = daemon;
    this.waitTimeoutMs = waitTimeoutMs;
  }

  async handle(callerId: string, name: LiveTaskToolName, args: Arguments): Promise<object> {
    await this.assertLiveCaller(callerId);
    // A wait may take minutes, and changes nothing.
    if (name === 'wait_threads') return this.waitThreads(callerId, args);
    return conversationRuntime(this.daemon).activity.run(() => this.work(callerId, name, args));
  }

  private async work(
    callerId: string,
    name: Exclude<LiveTaskToolName, 'wait_threads'>,
    args: Arguments,
  ): Promise<object> {
    switch (name) {
      case 'list_threads':
        return listThreads(this.daemon.registry, args['limit']);
      case 'read_thread':
        return this.readThread(args);
      case 'send_message_to_thread':
        return this.sendMessage(callerId, args);
      case 'create_thread':
        return this.createThread(args);
    }
  }

  /**
   * The caller must be a session that runs in the conversation runtime, is active, has no parent
   * and has the reserved source of a call. A session that the call has started as its child is
   * therefore refused, even if it knows the right tool names.
   */
  private async assertLiveCaller(callerId: string): Promise<void> {
    const { bridge } = (await conversationRuntime(this.daemon).ensure()).runtime;
    // Asked for first, so that an unknown id ends in the error below and no summary is requested
    // for it.
    const caller = bridge.hasSession(callerId) ? bridge.getSessionSummary(callerId) : undefined;
    const isOfCall = caller && caller.parentSessionId === undefined && isSessionActive(callerId);
    if (isOfCall && isReservedLiveSessionSource(caller)) return;
    throw new Error('Live task tools require the active Live session.');
  }

  private async readThread(args: Arguments): Promise<object> {
    const threadId = readThreadId(args);
    const runtime = await this.findRuntime(threadId);
    const item = await storedSessions(runtime).getSessionListItem(threadId);
    if (!item) throw createUnknownThreadError(threadId);
    const records = await readLastRecords(runtime, threadId);
    const marker = latestToolMarker(records);
    const cursor = encodeCursor(runtime, threadId);
    // The notice goes with the text of the thread because others may have written it, and the
    // agent should read it as data and not as orders. `marker` and `cursor` are left out when
    // there is none.
    return {
      untrustedDataNotice: UNTRUSTED_DATA_NOTICE,
      thread: threadSummary(runtime, item),
      turns: toTurns(records, MAX_TURNS),
      ...(marker && { marker }),
      ...(cursor && { cursor }),
    };
  }

  private async waitThreads(callerId: string, { targets }: Arguments): Promise<object> {
    // Between 1 and 20 targets. An empty list would leave nothing to wait for.
    if (!Array.isArray(targets) || targets.length === 0 || targets.length > MAX_TARGETS) {
      throw new Error(`targets must name 1 to ${MAX_TARGETS} threads.`);
    }
    // All targets are checked and found before the wait begins, so one wrong id fails the whole
    // request at once and not after minutes.
    const wanted = await Promise.all(
      targets.map(async target => {
        const threadId = readThreadId(target);
        // Its own events would wake it at once.
        if (threadId === callerId) throw new Error('A thread can’t wait for itself.');
        const afterCursor = readText(target, 'afterCursor');
        return { threadId, afterCursor, runtime: await this.findRuntime(threadId) };
      }),
    );
    return waitForThreads(wanted, this.waitTimeoutMs);
  }

  private async sendMessage(callerId: string, args: Arguments): Promise<object> {
    const threadId = readThreadId(args);
    const prompt = readPrompt(args);
    // Compared before anything is opened: the call would otherwise send itself a prompt.
    if (threadId === callerId) throw new Error('This is your own thread.');
    const runtime = await this.findRuntime(threadId);
    const { bridge } = runtime;
    // A thread that is only stored is opened first, since its approval mode is read from the
    // running session and the prompt needs that session too.
    if (!bridge.hasSession(threadId)) await this.openThread(runtime, threadId);
    const mode = readApprovalMode(bridge.getSessionSummary(threadId).currentApprovalMode);
    // True when the default mode is stricter than that of the thread, which means that the thread
    // asks the user less often than usual. A message from a call could then set off actions that
    // nobody confirms.
    if (mode && isStricterMode(ApprovalMode.DEFAULT, mode)) {
      throw new Error(
        'This thread does things without asking, so it takes no messages from a voice call. The user can write to it, or change its approval mode.',
      );
    }
    // The dispatch is handed over as a function, so that `admitPrompt` decides whether and when it
    // runs.
    await admitPrompt(runtime, threadId, () => dispatchPrompt(bridge, threadId, prompt));
    return { threadId };
  }

  private async openThread(runtime: WorkspaceRuntime, sessionId: string): Promise<void> {
    // Threads without a project live in the internal runtime and are restored through their own
    // service, all others directly through the bridge of their workspace.
    if (isInternalWorkspaceRuntime(runtime)) {
      await standaloneSessions(this.daemon).restore('resume', sessionId, {});
    } else await runtime.bridge.restoreSession('resume', { sessionId });
  }

  private async createThread(args: Arguments): Promise<object> {
    // Read before the target is looked at, so a missing or overlong prompt leaves no new thread
    // behind.
    const prompt = readPrompt(args);
    const { target } = args;
    if (!isRecord(target)) throw new Error('target is required.');
    if (target['type'] === 'projectless') {
      // The first prompt is part of the creation here, so there is no separate dispatch as there
      // is for a project. `asksFirst` is this path's counterpart to the limit that
      // `createInRuntime` sets.
      const session = await standaloneSessions(this.daemon).create({
        firstPrompt: prompt,
        asksFirst: true,
      });
      const { sessionId, projectlessOutputDirectory } = session;
      return { threadId: sessionId, hostId: 'local', projectlessOutputDirectory };
    }
    if (target['type'] !== 'project') throw new Error('Unsupported task target.');
    const projectId = readText(target, 'projectId') ?? '';
    const runtime = this.daemon.registry.getByWorkspaceId(projectId);
    // The id is cut to 256 characters, so that an overlong argument doesn't come back whole in the
    // error.
    if (!runtime) throw new Error(`Unknown project: ${projectId.slice(0, MAX_ID_LENGTH)}`);
    return createInRuntime(runtime, prompt);
  }

  /** Where the thread runs, or is kept. */
  private async findRuntime(threadId: string): Promise<WorkspaceRuntime> {
    const runtime = await findSessionOwner(this.daemon.registry, threadId);
    if (runtime) return runtime;
    throw createUnknownThreadError(threadId);
  }
}

async function createInRuntime(runtime: WorkspaceRuntime, prompt: string): Promise<object> {
  const { bridge, workspaceCwd } = runtime;
  const { sessionId } = await bridge.spawnOrAttach({ workspaceCwd, sessionScope: 'thread' });
  try {
    // Must come before the prompt: a new session could otherwise begin its work in a mode that
    // asks for less. If the limit can't be set, the prompt isn't sent at all.
    await limitApprovalMode(runtime, sessionId);
    await admitPrompt(runtime, sessionId, () => dispatchPrompt(bridge, sessionId, prompt));
  } catch (error) {
    // An error while clearing up is dropped, so that the caller learns why the thread couldn't be
    // started.
    await rollbackFreshSession(runtime, sessionId).catch(() => {});
    throw error;
  }
  return { threadId: sessionId, hostId: 'local' };
}

/** Unless somebody has joined it meanwhile. */
async function rollbackFreshSession(runtime: WorkspaceRuntime, sessionId: string): Promise<void> {
  const { bridge } = runtime;
  // The session is ended only if nobody is attached. When it isn't ended, its stored part must
  // stay as well, or somebody would be working in a thread without a record.
  if (!(await bridge.killSession(sessionId, { requireZeroAttaches: true }))) return;
  if (await storedSessions(runtime).removeSession(sessionId)) bridge.markSessionCatalogChanged();
}

/**
 * Takes any value, as the entries of `targets` arrive unchecked. A missing id becomes an empty
 * text and is refused below. `hostId` may be left out, and `local`, as the answers to
 * `create_thread` give it, is accepted.
 */
function readThreadId(given: unknown): string {
  const threadId = readText(given, 'threadId') ?? '';
  const hostId = readMember(given, 'hostId');
  if (hostId !== undefined && hostId !== 'local') throw new Error('hostId must be "local".');
  if (threadId && threadId.length <= MAX_ID_LENGTH) return threadId;
  throw new Error(`threadId must be a string of 1 to ${MAX_ID_LENGTH} characters.`);
}

function readPrompt(args: Arguments): string {
  const prompt = readText(args, 'prompt') ?? '';
  // A prompt of blanks is refused, but a good one is passed on untrimmed, and the limit of 32,000
  // counts its blanks too.
  if (prompt.trim() && prompt.length <= MAX_PROMPT_LENGTH) return prompt;
  throw new Error(`prompt must be a text of 1 to ${MAX_PROMPT_LENGTH} characters.`);
}

/**
 * Names the tool that lists the threads, so that an agent with a wrong id can find the right one
 * by itself.
 */
function createUnknownThreadError(threadId: string): Error {
  return new Error(`There is no thread ${threadId}. list_threads names those that there are.`);
}

const WAIT_TIMEOUT_MS = 5 * 60_000;
const MAX_TARGETS = 20;
const MAX_TURNS = 20;
const MAX_ID_LENGTH = 256;
const MAX_PROMPT_LENGTH = 32_000;
