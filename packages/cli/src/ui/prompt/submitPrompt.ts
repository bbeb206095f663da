import { existsSync } from 'node:fs';
import path from 'node:path';
import { getClipboardFolder } from '@tarn-code/core/engine/mentions/clipboardFolder';
import { findMentions, formatMention } from '@tarn-code/core/engine/mentions/mentionSyntax';
import { unescapePath } from '@tarn-code/core/utils/paths/paths';
import { type Attachment, createAttachment } from './pastedImages.ts';
import type { PasteStore } from './pendingPastes.ts';

export interface SubmitOptions {
  /** Waits until the running turn has ended instead of joining it. */
  deferUntilIdle?: boolean;
  /** As typed, before any expansion. */
  submittedPrompt?: string;
}

export type SubmitHandler = (prompt: string, options: SubmitOptions) => void;

export interface PromptDraft {
  value: string;
  pastes: PasteStore;
  attachments: readonly Attachment[];
  targetDir: string;
  shellModeActive: boolean;
}

export interface FinalPrompt {
  prompt: string;
  /** Without the attachments: what the shell history keeps. */
  expandedValue: string;
}

/** What is sent for a draft. Pictures stand before the text as mentions. */
export function buildFinalPrompt(draft: PromptDraft): FinalPrompt {
  const { value, pastes, attachments, targetDir, shellModeActive } = draft;
  const expandedValue = pastes.expand(value);
  // The shell would take a mention for a program.
  if (attachments.length === 0 || shellModeActive) return { prompt: expandedValue, expandedValue };
  const files = attachments.map(attachment => attachment.path);
  const prompt = `${mentionPictures(files, targetDir)}\n\n${expandedValue.trim()}`;
  return { prompt, expandedValue };
}

/** The way back: the pictures of a prompt that was sent, and the text without them. */
export function takeOutPictures(
  sent: string,
  targetDir: string,
): { text: string; attachments: Attachment[] } {
  const folder = getClipboardFolder();
  // Earlier prompts may be long, and a search looks at a hundred of them for each key.
  if (!sent.includes(path.basename(folder))) return { text: sent, attachments: [] };
  const files: string[] = [];
  // Several prompts may stand there together, each with pictures of its own.
  const paragraphs = sent.split('\n\n').filter(paragraph => {
    const found = findMentions(paragraph).map(({ raw }) =>
      path.resolve(targetDir, unescapePath(raw)),
    );
    const arePictures =
      found.length > 0 &&
      paragraph === mentionPictures(found, targetDir) &&
      found.every(file => path.dirname(file) === folder && existsSync(file));
    if (arePictures) files.push(...found);
    return !arePictures;
  });
  return { text: paragraphs.join('\n\n'), attachments: files.map(createAttachment) };
}

/** Pictures as the user knows them. */
export function namePictures(attachments: readonly Attachment[]): string {
  return attachments.map(({ filename }) => `[${filename}]`).join(' ');
}

function mentionPictures(files: readonly string[], targetDir: string): string {
  return files.map(file => formatMention(path.relative(targetDir, file))).join(' ');
}
