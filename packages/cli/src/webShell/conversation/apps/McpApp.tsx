/*
 * Shows a tool's page in a frame that is served from a sandbox origin. The frame first loads a
 * sandbox page; once that posts its ready message, `begin` fetches the tool's resource, reads the
 * HTML from it and passes it to `hostApp`, which speaks with the app from then on. `guardFocus`
 * watches the focus from the time of mounting. A failure, or an app that keeps taking the focus,
 * puts a notice in place of the frame.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readText } from '@tarn-code/core/utils/json/members';
import { useEffect, useRef, useState } from 'preact/hooks';
import type { SessionView } from '../../../daemonClient/session/sessionView.ts';
import type { ToolBlock } from '../../../daemonClient/transcript/transcriptState.ts';
import { WorkspaceDaemonClient } from '../../../daemonClient/workspaceDaemonClient.ts';
import { t } from '../../../i18n/translate.ts';
import { describeTrouble } from '../../parts/troubles.ts';
import { offeredText } from '../../prompt/offeredText.ts';
import { guardFocus } from './guardFocus.ts';
import { findSandboxOrigin, type McpAppResult } from './mcpAppResult.ts';

interface Props {
  app: McpAppResult;
  block: ToolBlock;
  view: SessionView;
}

/** The user interface of a tool. Its frame is loaded when the reader comes to it. */
export function McpApp({ app, block, view }: Props) {
  const frame = useRef<HTMLIFrameElement>(null);
  const place = useRef<HTMLDivElement>(null);
  const [height, setHeight] = useState(FIRST_HEIGHT);
  const [failure, setFailure] = useState<unknown>();
  const origin = findSandboxOrigin(location);
  const { serverName, resourceUri, csp } = app;

  // biome-ignore lint/correctness/useExhaustiveDependencies: a call that is done doesn't change any more.
  useEffect(() => {
    let end: (() => void) | undefined;
    let hasBegun = false;
    const begin = async (target: Window) => {
      const workspace = new WorkspaceDaemonClient(view.client, view.workspaceCwd);
      // The host code and the page are fetched side by side, as neither needs the other. If one
      // fails, the whole start fails and the notice appears.
      const [{ hostApp }, resource] = await Promise.all([
        import('./mcpAppHost.ts'),
        workspace.workspaceMcpResource(serverName, resourceUri),
      ]);
      const html = readPage(resource);
      if (html === undefined) throw new Error(t('The tool server gives no page.'));
      end = await hostApp(target, {
        html,
        block,
        // Rounded up so that no part of a pixel is cut off, then limited: 300.2 becomes 301, and
        // 1200 becomes 800.
        onHeight: wanted => setHeight(Math.min(Math.ceil(wanted), MAX_HEIGHT)),
        // Having the focus isn't enough, since an inert frame can still take it. `guardFocus`
        // keeps `inert` up to date, so both are asked.
        isInUse: () => document.activeElement === frame.current && !frame.current?.inert,
        onWords: text => offeredText.offer(text),
      });
    };
    const listen = ({ source, data }: MessageEvent) => {
      const target = frame.current?.contentWindow;
      // Other windows can post messages to this page as well, so only the frame's own window
      // counts. `hasBegun` stops a repeated ready message from hosting the app twice.
      if (!target || source !== target || hasBegun || readText(data, 'method') !== READY) return;
      hasBegun = true;
      begin(target).catch(setFailure);
    };
    addEventListener('message', listen);
    const close = () =>
      setFailure(new Error(t('The app was closed: it took over the keyboard while you typed.')));
    // Without an origin no frame is drawn and both refs are null. Nothing is guarded then, and the
    // cleanup skips the call.
    const endGuard =
      frame.current && place.current && guardFocus(frame.current, place.current, close);
    return () => {
      removeEventListener('message', listen);
      endGuard?.();
      end?.();
    };
  }, []);

  // Only pages from this machine may show one. Others have the text on the line of the call.
  if (!origin) return null;
  if (failure !== undefined) return <p class="notice bad">{describeTrouble(failure).text}</p>;
  // The policy travels in the query of the sandbox page. It is encoded because JSON may hold
  // characters such as `&` or `#` that would cut the query short.
  const query = isRecord(csp) ? `?csp=${encodeURIComponent(JSON.stringify(csp))}` : '';
  return (
    <div ref={place}>
      <iframe
        ref={frame}
        class="app"
        loading="lazy"
        title={t('App of {{name}}', { name: serverName })}
        src={`${origin}/mcp-app-sandbox${query}`}
        style={{ height: `${height}px` }}
      />
    </div>
  );
}

function readPage(resource: unknown): string | undefined {
  const contents = isRecord(resource) ? resource['contents'] : undefined;
  // Only the first of the contents is used, whatever follows it.
  const [first] = Array.isArray(contents) ? contents : [];
  const blob = readText(first, 'blob');
  // Plain text goes before a blob, which is decoded only when there is no text.
  return readText(first, 'text') ?? (blob === undefined ? undefined : decodeText(blob));
}

function decodeText(base64: string): string {
  // `atob` gives one character for each byte, so these are gathered as bytes and then read as
  // UTF-8. The bytes C3 A9 thus become one `é` and not two letters.
  return new TextDecoder().decode(Uint8Array.from(atob(base64), letter => letter.charCodeAt(0)));
}

/**
 * Must match the method that the sandbox page posts; otherwise `begin` never runs.
 */
const READY = 'ui/notifications/sandbox-proxy-ready';
/**
 * Height in pixels until the app reports its own.
 */
const FIRST_HEIGHT = 150;
const MAX_HEIGHT = 800;
