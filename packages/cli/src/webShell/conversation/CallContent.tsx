/*
 * Shows the input of a call as its preview describes it, then its changes of files, and then its
 * text. The content is unknown data, so it is read member by member, and what does not fit is left
 * out. The raw output is a last resort, for calls whose content has neither text nor a change.
 * Plain text goes through Output, which cuts long ones, and a subagent's text through Markdown.
 */
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { useState } from 'preact/hooks';
import { getOutputText } from '../../daemonClient/previews/outputText.ts';
import { ensureSafeImageUrl, sanitizeUrl } from '../../daemonClient/rendering/safeLinks.ts';
import type { ToolBlock } from '../../daemonClient/transcript/transcriptState.ts';
import { t } from '../../i18n/translate.ts';
import { Diff } from './Diff.tsx';
import { Markdown } from './Markdown.tsx';

/** What a call was given, and what it has given back. */
export function CallContent({ block, folder }: { block: ToolBlock; folder: string }) {
  const { preview, content, rawOutput } = block;
  const parts: readonly unknown[] = Array.isArray(content) ? content : [];
  const diffs = parts.filter(part => readText(part, 'type') === 'diff');
  // Parts that hold no text give an empty string and are dropped before the join, so they leave no
  // blank lines.
  const text = parts
    .map(part => readText(readMember(part, 'content'), 'text') ?? '')
    .filter(Boolean)
    .join('\n');
  const isSubagent = preview?.kind === 'subagent_delegation';
  // A call with one diff and no text is not silent, so its raw output is not shown beside the
  // diff.
  const isSilent = !text && diffs.length === 0;
  return (
    <>
      {preview?.kind === 'command' && <pre class="command">{preview.command}</pre>}
      {preview?.kind === 'mcp_invocation' && preview.argsSummary && (
        <pre class="command">{preview.argsSummary}</pre>
      )}
      {diffs.map(diff => (
        <Diff
          key={readText(diff, 'path')}
          path={readText(diff, 'path') ?? ''}
          oldText={readText(diff, 'oldText') ?? ''}
          newText={readText(diff, 'newText') ?? ''}
          folder={folder}
        />
      ))}
      {preview?.kind === 'web_fetch' && (
        <a href={sanitizeUrl(preview.url)} rel="noreferrer noopener" target="_blank">
          {preview.url}
        </a>
      )}
      {preview?.kind === 'image_generation' && preview.thumbnailUrl && (
        <img src={ensureSafeImageUrl(preview.thumbnailUrl)} alt={preview.prompt} />
      )}
      {text && (isSubagent ? <Markdown text={text} /> : <Output text={text} />)}
      {isSilent && rawOutput !== undefined && <Output text={getOutputText(rawOutput)} />}
    </>
  );
}

/** A long one is shown whole when the user wants it. */
export function Output({ text }: { text: string }) {
  const [isWhole, setWhole] = useState(false);
  // 10,000 characters are still shown whole, and 10,001 are cut and get the button. Once opened,
  // the text stays whole while it grows, as the state belongs to the component and not to the
  // text.
  const isLong = text.length > MAX_OUTPUT;
  return (
    <>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, also by the keyboard. */}
      <pre class="output" tabIndex={0}>
        {isLong && !isWhole ? text.slice(0, MAX_OUTPUT) : text}
      </pre>
      {isLong && !isWhole && (
        <button type="button" class="quiet" onClick={() => setWhole(true)}>
          {t('Show all')}
        </button>
      )}
    </>
  );
}

const MAX_OUTPUT = 10_000;
