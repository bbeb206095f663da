/** What the agents of a review are told, in files beside its plan. */
import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readTextIfPresent } from '@tarn-code/core/utils/files/readTextIfPresent';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import { isOfThisRun } from './planFile.ts';
import { promptRecordDir } from './reviewPaths.ts';
import { writeStepFile } from './stepFiles.ts';

/** Stands above the project's own rules in each brief that has them. */
export const RULES_MARKER = '## Project rules';

/** The whole instructions of one agent. Fails when they can't be written: it would start without them. */
export function writeBrief(planPath: string, key: string, brief: string): string {
  const folder = promptRecordDir(planPath);
  const path = briefPath(planPath, key);
  const before = isOfThisRun(planPath, path) ? readTextIfPresent(path) : undefined;
  if (before?.includes(RULES_MARKER) && !brief.includes(RULES_MARKER)) {
    throw new Error(
      `agent-prompt: rebuilding "${key}" without the project's rules would overwrite a rules-bearing brief with a rules-free one, and no delivery check could see it — the launch prompt only points at the brief. Call load-rules again; to intentionally start a rules-free review, delete ${folder} first.`,
    );
  }
  return writeStepFile(path, brief);
}

export function briefPath(planPath: string, key: string): string {
  return join(promptRecordDir(planPath), `${encodeURIComponent(key)}.brief.md`);
}

/** The first message to one agent. By it the agent is found again in the records of the session. */
export function writeLaunchPrompt(planPath: string, key: string, prompt: string): void {
  writeStepFile(join(promptRecordDir(planPath), `${encodeURIComponent(key)}.txt`), prompt);
}

/** Findings that an agent gets as a file. Nothing when it can't be written: the prompt then holds them. */
export function writeFindingsFile(
  planPath: string,
  key: string,
  content: string,
): string | undefined {
  const folder = promptRecordDir(planPath);
  const path = join(folder, `${encodeURIComponent(key)}.findings.md`);
  try {
    return writeStepFile(path, content);
  } catch (error) {
    writeStderrLine(
      `agent-prompt: failed to write findings file ${path}: ${getErrorMessage(error)} — inlining the list instead`,
    );
    return undefined;
  }
}

/** The launch prompts of a run by the keys of their agents. */
export function readRecordedPrompts(planPath: string, sinceMs?: number): Map<string, string> {
  const folder = promptRecordDir(planPath);
  const prompts = new Map<string, string>();
  for (const name of listNames(folder)) {
    const key = name.endsWith('.txt') ? decodeKey(name.slice(0, -'.txt'.length)) : undefined;
    if (key === undefined) continue;
    try {
      const path = join(folder, name);
      if (sinceMs !== undefined && statSync(path).mtimeMs < sinceMs) continue;
      prompts.set(key, readRegularText(path));
    } catch {
      // What can't be read was given to no agent either.
    }
  }
  return prompts;
}

function listNames(folder: string): string[] {
  try {
    return readdirSync(folder).sort();
  } catch {
    return [];
  }
}

function decodeKey(name: string): string | undefined {
  try {
    return decodeURIComponent(name);
  } catch {
    return undefined;
  }
}
