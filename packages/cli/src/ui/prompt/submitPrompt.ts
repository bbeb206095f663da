import path from 'node:path';
import { formatMention } from '@tarn-code/core/engine/mentions/mentionSyntax';
import type { Attachment } from './pastedImages.ts';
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
  const mentions = attachments.map(attachment =>
    formatMention(path.relative(targetDir, attachment.path)),
  );
  return { prompt: `${mentions.join(' ')}\n\n${expandedValue.trim()}`, expandedValue };
}
