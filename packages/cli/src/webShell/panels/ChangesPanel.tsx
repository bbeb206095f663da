/*
 * Lists what differs from the last commit, one fold per file, with the changed lines loaded apart
 * for each file. One answer of the daemon feeds the list, and its diff object is also handed down
 * as a revision, so that a fresh answer makes the shown hunks ask again. The conversation view
 * drives the reloads through its count of completed tool calls and its git status. What the daemon
 * sends is read as unknown data, so a missing list counts as an empty one.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { useCallback, useEffect } from 'preact/hooks';
import type { WorkspaceDaemonClient } from '../../daemonClient/workspaceDaemonClient.ts';
import { t } from '../../i18n/translate.ts';
import { drawPatch } from '../../richText/drawPatch.ts';
import { useProject } from '../app/useProject.ts';
import { drawNodes } from '../conversation/drawNodes.tsx';
import { Fold } from '../parts/Fold.tsx';
import { Icon } from '../parts/Icon.tsx';
import { describeTrouble } from '../parts/troubles.ts';
import { useLoaded } from '../parts/useLoaded.ts';
import { useWatched } from '../parts/useWatched.ts';
import type { PanelProps } from './panelCatalogue.ts';

/** The files that differ from the last commit. */
export function ChangesPanel({ view }: PanelProps) {
  const project = useProject();
  return project ? <Changes view={view} workspace={project.workspace} /> : null;
}

interface ChangesProps extends PanelProps {
  workspace: WorkspaceDaemonClient;
}

function Changes({ view, workspace }: ChangesProps) {
  // The two requests run side by side, and one that fails rejects the pair, so the list is never
  // drawn from half an answer. The callback has to keep its identity between renders, as a new one
  // counts as something new to load.
  const { value, failure, reload } = useLoaded(
    useCallback(async () => {
      // Who asks how the work tree stands is told of its changes for a while.
      const [diff, git] = await Promise.all([
        workspace.workspaceGitDiff(),
        workspace.workspaceGit(),
      ]);
      return { diff, git };
    }, [workspace]),
  );
  // What the agent does is worth another look when it has done it.
  const doneCalls = useWatched(view, () => view && countDone(view.blocks));
  // Without a view this is undefined, like the count above, and the effect below then has no
  // change to react to after its first run.
  const gitStatus = useWatched(view, () => view?.facts.gitStatus);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them may have changed files.
  useEffect(reload, [doneCalls, gitStatus]);
  // Failure is tested before the value, so a notice takes the place of the list even if an earlier
  // answer is still there.
  if (failure !== undefined) {
    return <p class="notice bad">{describeTrouble(failure).text}</p>;
  }
  if (!value) return null;
  const { diff, git } = value;
  const files = readList(diff, 'files');
  // A missing count becomes 0, and something that is no number becomes NaN. Neither is greater
  // than 0, so the closing line stays away; a count of 12 gives "12 more files".
  const hidden = Number(diff['hiddenCount'] ?? 0);
  // Only an explicit false means that there is no repository. An answer without this member goes
  // on to the list.
  if (diff['available'] === false) return <p class="soft">{t('This folder has no repository.')}</p>;
  const branch = readText(git['status'], 'branch');
  return (
    <>
      {branch && (
        <p class="soft branch">
          <Icon name="branch" />
          {branch}
        </p>
      )}
      {files.length === 0 && <p class="soft">{t('Nothing has changed since the last commit.')}</p>}
      {files.map(file => (
        <ChangedFile
          key={readText(file, 'path')}
          file={file}
          workspace={workspace}
          revision={diff}
        />
      ))}
      {hidden > 0 && <p class="soft">{t('{{count}} more files', { count: String(hidden) })}</p>}
    </>
  );
}

interface FileProps {
  file: unknown;
  workspace: WorkspaceDaemonClient;
  /** Another one says that the file may have changed again. */
  revision: unknown;
}

/**
 * Draws the summary from the list's own numbers, without another request. The body is a function,
 * so the hunks are not asked for until Fold calls it. What is left in rest, the workspace and the
 * revision, passes through to Hunks.
 */
function ChangedFile({ file, ...rest }: FileProps) {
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
      {() => <Hunks path={path} oldPath={readText(file, 'oldPath')} {...rest} />}
    </Fold>
  );
}

interface HunksProps extends Omit<FileProps, 'file'> {
  path: string;
  oldPath: string | undefined;
}

/**
 * The revision is no part of the request. It stands among the dependencies only to give the
 * callback a new identity when the list has been loaded again, since path and workspace stay the
 * same then.
 */
function Hunks({ path, oldPath, workspace, revision }: HunksProps) {
  const { value, failure } = useLoaded(
    // biome-ignore lint/correctness/useExhaustiveDependencies: a new list asks for the lines anew.
    useCallback(
      () => workspace.workspaceGitDiffFile(path, oldPath),
      [workspace, path, oldPath, revision],
    ),
  );
  if (failure !== undefined) return <p class="notice bad">{describeTrouble(failure).text}</p>;
  if (!value) return null;
  // The step below takes members out of each hunk, which would throw on null, so entries that are
  // no objects are dropped first.
  const hunks = readList(value, 'hunks').filter(isRecord);
  // Puts the text of a unified diff together again for drawPatch: a header for each hunk, then its
  // lines. With oldStart 3, oldLines 2, newStart 3 and newLines 4 the header reads "@@ -3,2 +3,4
  // @@". A hunk without an array of lines still gives its header, so the result is empty only when
  // there are no hunks.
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

/**
 * The number alone serves as the signal to reload: when a third tool block joins two completed
 * ones it goes from 2 to 3, while a block that is still running leaves it as it was.
 */
function countDone(blocks: readonly { kind: string; status?: unknown }[]): number {
  return blocks.filter(({ kind, status }) => kind === 'tool' && status === 'completed').length;
}

function readList(value: unknown, name: string): readonly unknown[] {
  const list = readMember(value, name);
  return Array.isArray(list) ? list : [];
}
