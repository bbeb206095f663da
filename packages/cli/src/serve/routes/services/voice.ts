import { WorkspaceDrainingError } from '@tarn-code/acp-bridge/errors/serveErrors';
import type { Environment } from '@tarn-code/core/models/authType';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { runInOwnEnvironment } from '../../../config/environment/ownEnvironment.ts';
import {
  loadDaemonVoiceContext,
  loadVoiceSettings,
  type VoiceContextOptions,
} from '../../../voice/daemonVoiceContext.ts';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { RequestError } from '../../http/requestParsing.ts';
import { openWorkspaceSettings, persistSettings } from '../../services/settings/persistSettings.ts';
import { followSettingsChange } from '../../services/settings/settingsChanges.ts';
import {
  buildWorkspaceVoiceSettingsWrites,
  buildWorkspaceVoiceStatus,
  transcribeWorkspaceVoiceAudio,
  type VoiceUpdate,
  validateWorkspaceVoiceState,
} from '../../services/voice/workspaceVoice.ts';
import { readAudioBody } from '../../voice/audioBody.ts';
import { voiceLeases } from '../../voice/voiceLeaseCoordinator.ts';
import { serveDictation } from '../../voice/voiceSocket.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import { onSocket } from '../onSocket.ts';
import { onWorkspace, type WorkspaceCall } from '../onWorkspace.ts';

const CHANGES = { isStrict: true, needsTrust: true };

/** Dictation for clients: its settings, whole recordings, and speech as it is spoken. */
export function registerVoice(routes: ServeRoutes): void {
  const { daemon } = routes;
  onWorkspace(routes, 'get', '/voice', {}, ({ runtime }) => readStatus(runtime));
  onWorkspace(routes, 'post', '/voice', CHANGES, call => changeVoice(routes, call));

  onWorkspace(routes, 'post', '/voice/transcribe', CHANGES, async call => {
    const { request, response, runtime, assertOpen } = call;
    const lease = voiceLeases(daemon).acquire(runtime);
    const gone = new AbortController();
    response.once('close', () => gone.abort());
    try {
      const clip = await readAudioBody(request, response, lease, runtime.workspaceCwd);
      assertOpen();
      // Tells what is wrong in a file that can't be read.
      const { merged } = openWorkspaceSettings(runtime);
      const { voiceModel = merged.voiceModel ?? '' } = request.query;
      const { settings, env } = loadForProject(runtime, (...given) => ({
        settings: loadVoiceSettings(...given),
      }));
      return await transcribeWorkspaceVoiceAudio(settings, String(voiceModel), clip, {
        env,
        signal: AbortSignal.any([lease.signal, gone.signal]),
      });
    } catch (error) {
      throw lease.signal.aborted ? new WorkspaceDrainingError(runtime.workspaceCwd) : error;
    } finally {
      lease.release();
    }
  });

  onSocket(routes, '/voice/stream', CHANGES, ({ socket, runtime }) => {
    let lease: ReturnType<ReturnType<typeof voiceLeases>['acquire']>;
    try {
      lease = voiceLeases(daemon).acquire(runtime);
    } catch (error) {
      socket.close(1013, getErrorMessage(error));
      return;
    }
    serveDictation({
      socket,
      lease,
      loadContext: () => loadForProject(runtime, loadDaemonVoiceContext),
      log: line => daemon.log.info(line, { workspace: runtime.workspaceCwd }),
    });
  });
}

/** A project may bring a key of its own. The daemon and its other projects don't get it. */
function loadForProject<Loaded extends object>(
  { workspaceCwd, trusted }: WorkspaceRuntime,
  load: (workspaceDir: string, options: VoiceContextOptions) => Loaded,
): Loaded & { env: Environment } {
  return runInOwnEnvironment(() => ({
    ...load(workspaceCwd, { workspaceTrusted: trusted }),
    env: process.env,
  }));
}

async function changeVoice(
  { daemon }: ServeRoutes,
  { runtime, body, clientId, assertOpen }: WorkspaceCall,
) {
  const update = readUpdate(body);
  const settings = openWorkspaceSettings(runtime);
  validateWorkspaceVoiceState(settings, update);
  const writes = buildWorkspaceVoiceSettingsWrites(settings, update);
  await persistSettings(runtime, writes, assertOpen);
  for (const { scope, key, value } of writes) {
    await followSettingsChange(daemon, runtime, {
      scope: scope === 'User' ? 'user' : 'workspace',
      key,
      value,
      originatorClientId: clientId,
    });
  }
  return readStatus(runtime);
}

function readStatus(runtime: WorkspaceRuntime) {
  return buildWorkspaceVoiceStatus(runtime.workspaceCwd, openWorkspaceSettings(runtime));
}

function readUpdate({ enabled, mode, language, voiceModel }: WorkspaceCall['body']): VoiceUpdate {
  if (enabled !== undefined && typeof enabled !== 'boolean') {
    throw new RequestError('`enabled` must be true or false', 'invalid_voice_update');
  }
  if (mode !== undefined && mode !== 'tap' && mode !== 'hold') {
    throw new RequestError('`mode` must be "tap" or "hold"', 'invalid_voice_update');
  }
  for (const [name, text] of Object.entries({ language, voiceModel })) {
    if (text === undefined || (typeof text === 'string' && text.length <= 200)) continue;
    throw new RequestError(
      `\`${name}\` must be a text of at most 200 characters`,
      'invalid_voice_update',
    );
  }
  return {
    ...(enabled !== undefined && { enabled }),
    ...(mode !== undefined && { mode }),
    ...(language !== undefined && { language: String(language) }),
    ...(voiceModel !== undefined && { voiceModel: String(voiceModel) }),
  };
}
