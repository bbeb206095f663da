import { connectedIde } from '@tarn-code/core/ide/connectedIde';
import { hasCompanionSign } from '@tarn-code/core/ide/connectionFiles';
import { EditorDiffs } from '@tarn-code/core/ide/editorDiff';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { IdeConnectionEvent } from '@tarn-code/core/telemetry/events/interfaceEvents';
import { logIdeConnection } from '@tarn-code/core/telemetry/loggers';
import { updateSessionMcpServers } from '../../config/mcpServers/sessionMcpServers.ts';
import type { InterfaceSession } from './interfaceSession.ts';

/** Brings the user's editor into the session, when its companion runs. Gives what ends that again. */
export function followEditor({ starting, tools }: InterfaceSession): () => void {
  const { config, settings } = starting;
  const diffs = new EditorDiffs(connectedIde.get);
  const stopFollowing = tools.follow(event => {
    if (event.type === 'calls_changed') diffs.follow(event.calls);
    else if (event.type === 'calls_finished') diffs.follow([]);
  });
  const connect = async () => {
    if (!(await hasCompanionSign())) return;
    const { IdeClient } = await import('@tarn-code/core/ide/ideClient');
    const client = await IdeClient.getInstance();
    let wasTrusted = config.isTrustedFolder();
    // The editor may know whether the folder is trusted, and servers of the project wait for that.
    const followTrust = () => {
      const isTrusted = config.isTrustedFolder();
      if (isTrusted === wasTrusted) return;
      wasTrusted = isTrusted;
      config.reinitializeLsp().catch(error => log.warn('Language servers:', error));
      updateSessionMcpServers(config, settings).catch(error => log.warn('Tool servers:', error));
    };
    client.onContextChange(followTrust);
    // What the editor has said is forgotten right after this.
    client.onStatusChange(() => queueMicrotask(followTrust));
    config.addOwnedResource({ name: 'editor companion', release: () => client.disconnect() });
    await client.connect();
    if (connectedIde.get()) logIdeConnection(config, new IdeConnectionEvent('start'));
  };
  connect().catch(error => log.warn('The companion of the editor is not used:', error));
  return stopFollowing;
}

const log = createDebugLogger('IDE');
