import { ApprovalMode, readApprovalMode } from '../../config/approvalMode.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { parseFrontMatter, splitFrontMatter } from '../../utils/text/frontMatter.ts';
import type { SubagentConfig, SubagentLevel } from './subagentConfig.ts';

/** Reads a Markdown file with a header. Fails with what is wrong with it. */
export function parseSubagent(
  text: string,
  filePath: string,
  level: SubagentLevel,
): SubagentConfig {
  const { frontMatter, body } = splitFrontMatter(
    text.replace(/^\uFEFF/, '').replace(/\r\n?/g, '\n'),
  );
  const header = parseFrontMatter(frontMatter ?? '');
  const name = readText(header['name']);
  const description = readText(header['description']);
  const systemPrompt = body.trim();
  if (!name || !/^[\p{L}\p{N}][\p{L}\p{N}_-]{0,49}$/u.test(name)) {
    throw new Error('its name must be made of letters, digits, "-" and "_", at most 50');
  }
  if (!description) throw new Error('it has no description');
  if (systemPrompt.length < 10) {
    throw new Error('System prompt must be at least 10 characters long');
  }
  const tools = readNames(header['tools'], 'tools');
  const disallowedTools = readNames(header['disallowedTools'], 'disallowedTools');
  const run = isRecord(header['runConfig']) ? header['runConfig'] : {};
  const maxTurns = readTurnLimit(run['max_turns']);
  const minutes = run['max_time_minutes'];
  const model = readText(header['model']);
  const color = readText(header['color']);
  const approvalMode = readMode(header['approvalMode'], level);
  return {
    ...{ name, description, systemPrompt, level, filePath },
    ...(tools && tools.length > 0 && { tools }),
    ...(disallowedTools && { disallowedTools }),
    ...(model && model !== 'inherit' && { model }),
    ...(color && { color }),
    ...(approvalMode && { approvalMode }),
    runConfig: {
      ...(maxTurns !== undefined && { max_turns: maxTurns }),
      ...(typeof minutes === 'number' && minutes > 0 && { max_time_minutes: minutes }),
    },
  };
}

/** A positive whole number, also as text; anything else is no limit. */
function readTurnLimit(value: unknown): number | undefined {
  const isGiven = typeof value === 'number' || (typeof value === 'string' && value.trim() !== '');
  const limit = isGiven ? Number(value) : Number.NaN;
  return Number.isInteger(limit) && limit > 0 ? limit : undefined;
}

/** As in its settings, a project can't say that nothing needs to be asked. */
function readMode(value: unknown, level: SubagentLevel): string | undefined {
  const mode = readText(value);
  return level === 'project' && readApprovalMode(mode) === ApprovalMode.YOLO ? undefined : mode;
}

function readText(value: unknown): string | undefined {
  return typeof value === 'string' && value.trim() ? value.trim() : undefined;
}

/** A list, or names with commas. What can't be read must not open every tool. */
function readNames(value: unknown, key: string): string[] | undefined {
  if (value === undefined) return undefined;
  const names = typeof value === 'string' ? value.split(',') : value;
  if (!Array.isArray(names) || !names.every(name => typeof name === 'string')) {
    throw new Error(`its "${key}" must be a list of names`);
  }
  return names.map(name => name.trim()).filter(Boolean);
}
