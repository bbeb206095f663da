import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { useCallback, useEffect } from 'preact/hooks';
import { t } from '../../i18n/translate.ts';
import { drawPatch } from '../../richText/drawPatch.ts';
import { useShell } from '../app/shell.ts';
import { drawNodes } from '../conversation/drawNodes.tsx';
import { Fold } from '../parts/Fold.tsx';
import { describeTrouble } from '../parts/troubles.ts';
import { useLoaded } from '../parts/useLoaded.ts';
import { useWatched } from '../parts/useWatched.ts';
import type { PanelProps } from './panelCatalogue.ts';

/** The files that differ from the last commit. */
export function ChangesPanel({ view }: PanelProps) {
  const { client } = useShell().link;
  const { value, failure, reload } = useLoaded(
    useCallback(() => client.workspaceGitDiff(), [client]),
  );
  // What the agent does is worth another look when it has done it.
  const doneCalls = useWatched(view, () => view && countDone(view.blocks));
  // biome-ignore lint/correctness/useExhaustiveDependencies: each call may have changed files.
  useEffect(reload, [doneCalls]);
  if (failure !== undefined) {
    return <p class="notice bad">{describeTrouble(failure).text}</p>;
  }
  if (!value) return null;
  const files = readList(value, 'files');
  const hidden = Number(value['hiddenCount'] ?? 0);
  if (value['available'] === false)
    return <p class="soft">{t('This folder has no repository.')}</p>;
  if (files.length === 0)
    return <p class="soft">{t('Nothing has changed since the last commit.')}</p>;
  return (
    <>
      {files.map(file => (
        <ChangedFile key={readText(file, 'path')} file={file} revision={value} />
      ))}
      {hidden > 0 && <p class="soft">{t('{{count}} more files', { count: String(hidden) })}</p>}
    </>
  );
}

function ChangedFile({ file, revision }: { file: unknown; revision: unknown }) {
  const path = readText(file, 'path') ?? '';
  return (
    <Fold
      class="changed"
      summary={
        <>
          <span class="title">{path}</span>
          {readMember(file, 'isUntracked') === true && <span class="soft">{t('new')}</span>}
          {readMember(file, 'isDeleted') === true && <span class="soft">{t('deleted')}</span>}
          <ins>+{String(readMember(file, 'added') ?? 0)}</ins>
          <del>−{String(readMember(file, 'removed') ?? 0)}</del>
        </>
      }
    >
      {() => <Hunks path={path} oldPath={readText(file, 'oldPath')} revision={revision} />}
    </Fold>
  );
}

interface HunksProps {
  path: string;
  oldPath: string | undefined;
  /** Another one says that the file may have changed again. */
  revision: unknown;
}

function Hunks({ path, oldPath, revision }: HunksProps) {
  const { client } = useShell().link;
  const { value, failure } = useLoaded(
    // biome-ignore lint/correctness/useExhaustiveDependencies: a new list asks for the lines anew.
    useCallback(
      () => client.workspaceGitDiffFile(path, oldPath),
      [client, path, oldPath, revision],
    ),
  );
  if (failure !== undefined) return <p class="notice bad">{describeTrouble(failure).text}</p>;
  if (!value) return null;
  const hunks = readList(value, 'hunks').filter(isRecord);
  const lines = hunks.flatMap(({ oldStart, oldLines, newStart, newLines, lines: own }) => [
    `@@ -${oldStart},${oldLines} +${newStart},${newLines} @@`,
    ...(Array.isArray(own) ? own.map(String) : []),
  ]);
  if (lines.length === 0) return <p class="soft">{t('There is nothing to show of this file.')}</p>;
  return (
    <div class="diff">
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, also by the keyboard. */}
      <pre tabIndex={0}>{drawNodes(drawPatch(lines.join('\n')))}</pre>
    </div>
  );
}

function countDone(blocks: readonly { kind: string; status?: unknown }[]): number {
  return blocks.filter(({ kind, status }) => kind === 'tool' && status === 'completed').length;
}

function readList(value: unknown, name: string): readonly unknown[] {
  const list = readMember(value, name);
  return Array.isArray(list) ? list : [];
}
