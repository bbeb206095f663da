/**
 * The instruction about the language of the model's answers. It is a file of its own, so that people
 * can refine it; what they have written is never overwritten.
 */

import { mkdirSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { getOutputLanguageFilePath } from '@tarn-code/core/engine/prompts/outputLanguage';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { atomicWriteFileSync } from '@tarn-code/core/utils/files/atomicWrite';
import { getLanguageNameFromLocale, SUPPORTED_LANGUAGES } from '../../i18n/detectLanguage.ts';

const logger = createDebugLogger('OUTPUT_LANGUAGE');
const AUTO = 'auto';
const MARKER_PREFIX = 'tarn-output-language:';

export interface InitializeOptions {
  /** The setting was changed just now: a generated file of another language follows it. */
  force?: boolean;
}

/** Keeps the file in line with `general.outputLanguage`. */
export function initializeLlmOutputLanguage(
  setting: unknown,
  { force = false }: InitializeOptions = {},
): void {
  const content = readOutputLanguageFile();
  const declared = content === undefined ? undefined : parseOutputLanguageFromContent(content);
  const wanted = resolveOutputLanguageOrPreserveAuto(setting);
  if (content === undefined || declared === undefined) {
    writeOutputLanguageFile(wanted, content);
    return;
  }
  const mayFollow = force || isAutoOutputLanguage(wanted) || isAutoOutputLanguage(declared);
  if (declared === nameInFile(wanted) || !mayFollow || !isGenerated(content, declared)) return;
  try {
    writeOutputLanguageFile(wanted, content);
  } catch (error) {
    // The old instruction still works.
    logger.warn('Cannot rewrite the output language file:', getErrorMessage(error));
  }
}

/** The English name of a language that is known by name or locale, else the text as given. */
export function normalizeOutputLanguage(language: string): string {
  const normalized = language.trim().replaceAll('_', '-').toLowerCase();
  const known = SUPPORTED_LANGUAGES.find(
    ({ fullName }) => fullName.toLowerCase() === normalized,
  )?.fullName;
  return known ?? getLanguageNameFromLocale(normalized) ?? language;
}

export function isAutoOutputLanguage(setting: unknown): boolean {
  return typeof setting !== 'string' || ['', AUTO].includes(setting.trim().toLowerCase());
}

export function resolveOutputLanguageOrPreserveAuto(setting: unknown): string {
  return typeof setting !== 'string' || isAutoOutputLanguage(setting)
    ? AUTO
    : normalizeOutputLanguage(setting);
}

export function parseOutputLanguageFromContent(content: string): string | undefined {
  const marker = MARKER.exec(content)?.[1]?.trim();
  return marker || OLD_HEADING.exec(content)?.[1]?.trim() || undefined;
}
const MARKER = new RegExp(`<!--\\s*${MARKER_PREFIX}([^]{0,1000}?)-->`, 'i');
const OLD_HEADING = /^#.{0,100}CRITICAL:(.{0,100})\sOutput Language Rule/m;

/** Whether the file that was generated for the language still has its structure. */
export function isGeneratedFixedOutputLanguageFileContent(
  content: string,
  language: string,
): boolean {
  const text = content.replaceAll('\r\n', '\n');
  const headings: string[] = text.match(/^#{1,2} .+$/gm) ?? [];
  const expected = [headingFor(language), ...SECTION_HEADINGS];
  return (
    text.includes(markerFor(language)) &&
    headings.length === expected.length &&
    headings[0] === expected[0] &&
    expected.every(heading => headings.includes(heading)) &&
    text.includes(`**${language}**`) &&
    text.includes('You MUST always respond')
  );
}

function isGenerated(content: string, language: string): boolean {
  return isAutoOutputLanguage(language)
    ? content.replaceAll('\r\n', '\n') === generateContent(AUTO)
    : isGeneratedFixedOutputLanguageFileContent(content, language);
}

function readOutputLanguageFile(): string | undefined {
  try {
    return readFileSync(getOutputLanguageFilePath(), 'utf8');
  } catch {
    return undefined;
  }
}

function writeOutputLanguageFile(language: string, replaced: string | undefined): void {
  const path = getOutputLanguageFilePath();
  mkdirSync(dirname(path), { recursive: true });
  if (replaced !== undefined && hasAdditions(replaced))
    atomicWriteFileSync(`${path}.bak`, replaced);
  atomicWriteFileSync(path, generateContent(nameInFile(language)));
}

/** Lines that the user added would be lost with the old file. */
function hasAdditions(content: string): boolean {
  const declared = parseOutputLanguageFromContent(content);
  const generated = declared === undefined ? '' : generateContent(declared);
  return content.trim() !== '' && content.replaceAll('\r\n', '\n') !== generated;
}

/** A setting may hold any text; in the file it is a name on one line and ends no comment. */
function nameInFile(language: string): string {
  return (
    language
      .replace(/--+|[<>]/g, '')
      .replace(/\s+/g, ' ')
      .trim()
      .slice(0, 80) || AUTO
  );
}

function headingFor(language: string): string {
  return `# Output language preference: ${language}`;
}

function markerFor(language: string): string {
  return `<!-- ${MARKER_PREFIX} ${language} -->`;
}

const SECTION_HEADINGS = [
  '## Rule',
  '## Exception',
  '## Keep technical artifacts unchanged',
  '## Tool / system outputs',
] as const;

function generateContent(language: string): string {
  if (isAutoOutputLanguage(language)) {
    return `# Output language preference: follow the user
${markerFor(AUTO)}

Respond in the language of the user's latest message. When a message holds only code, logs or quotes, keep the language of the conversation.
`;
  }
  const [rule, exception, artifacts, outputs] = SECTION_HEADINGS;
  return `${headingFor(language)}
${markerFor(language)}

${rule}
You MUST always respond in **${language}**, whatever the language of the user's message.

${exception}
When the user asks for another language, use that one for as long as they want it.

${artifacts}
Do not translate code, commands, file paths, identifiers, error messages, logs or quoted text.

${outputs}
Leave the output of tools as it is. Explain it in **${language}**.
`;
}
