import { AppBridge, PostMessageTransport } from '@modelcontextprotocol/ext-apps/app-bridge';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { sanitizeUrl } from '../../../daemonClient/rendering/safeLinks.ts';
import type { ToolBlock } from '../../../daemonClient/transcript/transcriptState.ts';
import { makeVisible } from '../../../text/visibleText.ts';

export interface AppHost {
  html: string;
  block: ToolBlock;
  onHeight: (height: number) => void;
  /** An app in which the user doesn't do anything may ask for nothing. */
  isInUse: () => boolean;
  /** The app wants the user to say something. */
  onWords: (text: string) => void;
}

/**
 * Speaks with an app whose sandbox is ready. It learns what its tool was given and has answered. It may ask to open a
 * link or to say something; nothing happens without the user.
 */
export async function hostApp(frame: Window, host: AppHost): Promise<() => void> {
  const { html, block, onHeight, isInUse, onWords } = host;
  const isDark = matchMedia('(prefers-color-scheme: dark)').matches;
  const bridge = new AppBridge(
    null,
    { name: 'tarn', version: '1' },
    { openLinks: {}, message: { text: {} } },
    {
      hostContext: {
        theme: isDark ? 'dark' : 'light',
        displayMode: 'inline',
        availableDisplayModes: ['inline'],
        locale: document.documentElement.lang,
        platform: 'web',
      },
    },
  );
  bridge.onsizechange = ({ height }) => height && onHeight(height);
  bridge.onopenlink = async ({ url }) => {
    const isSafe = isInUse() && sanitizeUrl(url) !== '#';
    if (isSafe) open(url, '_blank', 'noopener,noreferrer');
    return { isError: !isSafe };
  };
  bridge.onmessage = async ({ content }) => {
    const texts = content.flatMap(part => (part.type === 'text' ? part.text : []));
    const words = texts.join('\n').trim();
    // Sent by the user, a command would be obeyed and not read.
    if (!isInUse() || COMMAND_SIGN.test(words)) return { isError: true };
    onWords(makeVisible(words));
    return {};
  };
  bridge.oninitialized = () => {
    const { rawInput, content } = block;
    void bridge.sendToolInput({ arguments: isRecord(rawInput) ? { ...rawInput } : {} });
    void bridge.sendToolResult({ content: readContent(content) });
  };
  await bridge.connect(new PostMessageTransport(frame, frame));
  // The daemon's own page puts the app into a frame without an origin.
  await bridge.sendSandboxResourceReady({ html, sandbox: 'allow-scripts allow-forms' });
  return () => void bridge.close();
}

const COMMAND_SIGN = /^[/!@?]/;

function readContent(content: unknown): { type: 'text'; text: string }[] {
  const parts: readonly unknown[] = Array.isArray(content) ? content : [];
  return parts.flatMap(part => {
    const inner = isRecord(part) ? part['content'] : undefined;
    return isRecord(inner) && typeof inner['text'] === 'string'
      ? [{ type: 'text' as const, text: inner['text'] }]
      : [];
  });
}
