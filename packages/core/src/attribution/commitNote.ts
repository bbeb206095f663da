/** A note on a commit, in a ref of its own, that says how much of it the agent has written. */
import { findGitRoot } from '../git/gitFolders.ts';
import { startGit } from '../git/gitRunner.ts';
import { isRecord } from '../utils/json/isRecord.ts';
import { readMember } from '../utils/json/members.ts';
import { parseJson } from '../utils/json/parseJson.ts';
import { canonicalizeWorkspacePath } from '../utils/paths/paths.ts';
import {
  ATTRIBUTION_NOTES_REF,
  buildGitNotesCommand,
  CommitAttributionService,
} from './commitAttribution.ts';
import { isGeneratedFile } from './generatedFiles.ts';
import { parseNumstat } from './shellGitCommands.ts';

interface CommitNote {
  version: 1;
  /** In characters; by the path in the repository. */
  files: Record<string, { agent: number; total: number }>;
}

/** Takes over what was said of the commit that this one replaces. */
export async function attributeCommit(
  directory: string,
  commit: string,
  replacedCommit?: string,
): Promise<void> {
  // Outside a git repository there is nothing to note, and the service keeps its counts.
  const root = findGitRoot(directory);
  if (root === undefined) return;
  const command = [
    'show',
    '--numstat',
    '--format=',
    '--no-ext-diff',
    '--no-textconv',
    '-M',
    commit,
  ];
  // Without `core.quotepath=false` git would quote and escape paths with non-ASCII characters, and
  // these would match neither the known files nor the earlier note.
  const sizes = parseNumstat(await startGit(root, ['-c', 'core.quotepath=false', ...command]));
  const service = CommitAttributionService.getInstance();
  const realRoot = canonicalizeWorkspacePath(root);
  // The diff of an amended commit contains the changes of the commit it replaces, whose counts the
  // service has already forgotten. The old note is the place they can still be read from.
  const earlier = replacedCommit ? await readAgentShares(root, replacedCommit) : new Map();
  const note: CommitNote = { version: 1, files: {} };
  for (const [path, total] of sizes) {
    if (isGeneratedFile(path)) continue;
    const [file = ''] = service.matchCommittedFiles([path], realRoot);
    const written = service.getFile(file);
    const agent =
      (written ? written.charactersAdded + written.charactersRemoved : 0) +
      (earlier.get(path) ?? 0);
    // The total is an estimate at 40 characters a line, while the agent's share is counted
    // exactly, so the share can come out larger. With 10 changed lines and 700 characters written,
    // 400 is raised to 700, and agent never exceeds total.
    note.files[path] = { agent, total: Math.max(total, agent) };
  }
  const notes = buildGitNotesCommand(note, commit);
  if (notes && Object.keys(note.files).length > 0) await startGit(root, notes.arguments);
  // Runs after the note, so a failing git call leaves the counts in place. It goes by all paths of
  // the commit, so generated files are forgotten too, as are those whose note was too large to
  // write.
  service.forgetCommitted(service.matchCommittedFiles(sizes.keys(), realRoot));
}

async function readAgentShares(root: string, commit: string): Promise<Map<string, number>> {
  const query = ['notes', `--ref=${ATTRIBUTION_NOTES_REF}`, 'show', commit];
  // A commit without a note makes git fail. That counts as empty text and ends in an empty map, so
  // a missing note does not stop the new one.
  const files = readMember(parseJson(await startGit(root, query).catch(() => '')), 'files');
  const shares = new Map<string, number>();
  for (const [path, share] of Object.entries(isRecord(files) ? files : {})) {
    const agent = readMember(share, 'agent');
    if (typeof agent === 'number') shares.set(path, agent);
  }
  return shares;
}
