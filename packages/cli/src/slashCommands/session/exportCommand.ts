/*
 * Writes the saved conversation to a file below the working directory, in the format named by the
 * first argument or as HTML. The handler works out format and target and words the reply;
 * `writeExport` checks the target, loads the session, renders it and hands the text to `install`,
 * which finds a free file name. Expected obstacles come back as a `problem`, while anything thrown
 * becomes the failure message of the handler.
 */
import { chmod, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import type { Config } from '@tarn-code/core/config/config';
import { addExcludeRules } from '@tarn-code/core/git/worktrees/worktreeMarker';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { installExclusively } from '@tarn-code/core/utils/files/fileLock';
import {
  EXPORT_FORMATS,
  generateExportFilename,
  parseSessionExportFormat,
  type SessionExportFormat,
} from '../../export/exportFormats.ts';
import { describeLosses, type Loss } from '../../export/view/losses.ts';
import { t } from '../../i18n/translate.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import {
  describeOutsideCwd,
  type ExportTarget,
  resolveExportTarget,
  validateExistingExportParentWithinCwd,
  validateExportTargetWithinCwd,
} from '../shared/exportTarget.ts';

export const exportSession: CommandAction = async ({ services: { config } }, args) => {
  const answer = (content: string, messageType: 'info' | 'error' = 'error') =>
    ({ type: 'message', messageType, content }) as const;
  if (!config) return answer(t('The session is still starting.'));
  const [first = '', ...rest] = args.trim().split(/\s+/);
  const named = parseSessionExportFormat(first);
  // The first word is taken off only if it names a format. Otherwise it belongs to the folder, and
  // the format is HTML.
  const folder = named ? rest.join(' ') : args.trim();
  const format = named ?? 'html';
  const target = resolveExportTarget(config.getTargetDir(), folder, generateExportFilename(format));
  try {
    const { problem, path, losses, unsaved } = await writeExport(config, format, target);
    if (problem) return answer(problem);
    const lines = [t('The session was exported to {{path}}', { path })];
    if (losses) lines.push(t('Left out: {{losses}}.', { losses }));
    if (unsaved) lines.push(unsaved);
    // An export without its end is still written and named, but is reported as an error so that it
    // isn't taken for complete.
    return answer(lines.join('\n'), unsaved ? 'error' : 'info');
  } catch (error) {
    return answer(t('The export failed: {{message}}', { message: getErrorMessage(error) }));
  }
};

/**
 * With a `problem` no export was made, and the other members are empty strings.
 */
interface WrittenExport {
  problem?: string;
  path: string;
  /** What is missing in it, in words. */
  losses: string;
  /** That its end is missing, too, and why. */
  unsaved: string;
}

async function writeExport(
  config: Config,
  format: SessionExportFormat,
  target: ExportTarget,
): Promise<WrittenExport> {
  const failed = (problem: string) => ({ problem, path: '', losses: '', unsaved: '' });
  if (!target.isInsideCwd) return failed(`${describeOutsideCwd()}.`);
  // Checked before any work on the session, so a refused folder costs nothing and is not created.
  const before = await validateExistingExportParentWithinCwd(target);
  if (before) return failed(before);
  // Must come before the load: it flushes the recorder, and the load reads what was saved.
  const unsaved = await describeUnsaved(config);
  const session = await config.getSessionService()?.loadSession(config.getSessionId());
  if (!session || session.conversation.messages.length === 0) {
    // If saving failed, that is the better reason for an empty session than that nothing was said.
    return failed(unsaved || t('There is nothing to export yet.'));
  }
  // Loaded only here, once it is known that there is something to export.
  const [{ collectSessionData }, { createExportTranscriptDocumentV1 }] = await Promise.all([
    import('../../export/collectSessionData.ts'),
    import('../../export/document/buildDocument.ts'),
  ]);
  const data = await collectSessionData(session.conversation, config, session.historyGaps);
  const document = await createExportTranscriptDocumentV1(data, session.conversation.messages);
  const content = await EXPORT_FORMATS[format].render(document);

  await mkdir(target.outputDir, { recursive: true });
  // Between the two looks the folder can have become a link.
  const after = await validateExportTargetWithinCwd(target);
  // The content is rendered by now, but nothing of it has been written to the folder.
  if (after) return failed(after);
  const name = await install(content, target);
  // It holds the whole conversation, and `git add -A` would take it along.
  await addExcludeRules(target.outputDir, ['tarn-session-*']);
  // `install` may have chosen another name than the target's, so the last part of the path is
  // exchanged: "out/a.html" becomes "out/a-2.html".
  const path = join(target.displayPath, '..', name);
  return { path, losses: describeLosses(document.diagnostics, nameLosses()), unsaved };
}

/** An export is made of what was saved. Empty when that is all. */
async function describeUnsaved(config: Config): Promise<string> {
  // A failed flush doesn't stop the export. It becomes a sentence that goes along with the result.
  try {
    await config.getChatRecordingService()?.flush();
    return '';
  } catch (error) {
    return t('The rest of this conversation is not saved: {{message}}', {
      message: getErrorMessage(error),
    });
  }
}

/**
 * The record type demands words for each kind of loss, so a new kind doesn't compile until it is
 * named here.
 */
function nameLosses(): Record<Loss, string> {
  return {
    secrets: t('passwords and keys'),
    linkParts: t('private parts of links'),
    links: t('links'),
    names: t('names'),
    texts: t('long or unreadable texts'),
    pictures: t('pictures'),
    records: t('unknown records'),
    ending: t('the end of the session'),
  };
}

/** Whole or not at all, and never in the place of another file. */
async function install(content: string, { filepath, outputDir }: ExportTarget): Promise<string> {
  // The draft gets a new folder of its own, inside the output folder, so that an unfinished text
  // never stands under the final name.
  const folder = await mkdtemp(join(outputDir, '.tarn-export-'));
  try {
    const draft = join(folder, 'draft');
    await writeFile(draft, content, { mode: 0o600, flag: 'wx' });
    // The umask can take rights away from the mode given at creation; this sets exactly read and
    // write for the owner.
    await chmod(draft, 0o600);
    const ending = extname(filepath);
    const stem = basename(filepath, ending);
    // A name that is taken leads to the next one: "a.html", "a-2.html", "a-3.html". Other errors
    // are thrown and end the loop.
    for (let count = 1; ; count++) {
      const name = `${stem}${count === 1 ? '' : `-${count}`}${ending}`;
      if (await installExclusively(draft, join(outputDir, name))) return name;
    }
  } finally {
    // Runs after a failure too, so no draft with the conversation is left behind.
    await rm(folder, { recursive: true, force: true });
  }
}
