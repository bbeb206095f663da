/*
 * Turns the untyped fields of request bodies, and single names, into checked values for installing
 * and toggling skills. A reader returns a value of its declared type or throws a `RequestError`
 * whose code tells what was wrong, so callers need no checks of their own for these shapes. A name
 * to install must pass `findSkillSlugFault`, while a name to toggle only has to be non-empty text
 * within the length limit.
 */
import { findSkillSlugFault } from '@tarn-code/core/skills/install/installRules';
import type { SkillSource } from '@tarn-code/core/skills/install/skillSources';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { type ParsedBody, RequestError } from '../../http/requestParsing.ts';
import type { SkillScope } from './skillOperations.ts';

export interface SkillInstallRequest {
  name: string;
  scope: SkillScope;
  source: SkillSource;
}

/**
 * The fields are read in this order and the first fault throws, so a body with a bad name and a
 * bad scope reports only the name.
 */
export function readInstallRequest({ name, scope, source }: ParsedBody): SkillInstallRequest {
  return {
    name: validateWorkspaceSkillName(name),
    scope: readSkillScope(scope),
    source: readSource(source),
  };
}

export function readSkillScope(scope: unknown): SkillScope {
  if (scope === 'global' || scope === 'workspace') return scope;
  throw new RequestError('`scope` must be "global" or "workspace"', 'invalid_skill_scope');
}

/** It becomes the name of a folder. */
export function validateWorkspaceSkillName(given: unknown): string {
  const name = typeof given === 'string' ? given.trim() : '';
  if (findSkillSlugFault(name) === undefined) return name;
  throw new RequestError('Invalid skill name', 'invalid_skill_name');
}

function readSource(source: unknown): SkillSource {
  // A source that is no record is read as an empty one. All four fields are then undefined, and it
  // ends in the error below instead of failing here.
  const { type, url, path, contentBase64 } = isRecord(source) ? source : {};
  if (type === 'github' && typeof url === 'string') return { type, url };
  if (type === 'folder' && typeof path === 'string') return { type, path };
  // `type` isn't asked for here: whatever carries `contentBase64` and matched neither case above
  // becomes an archive.
  if (typeof contentBase64 === 'string') return { type: 'archive', contentBase64 };
  throw new RequestError(
    '`source` must be a folder, an address on GitHub or an archive',
    'invalid_skill_source',
  );
}

/** Skills that lie elsewhere may have names that no installed one could have. */
export function readToggledSkill(given: unknown): string {
  const name = typeof given === 'string' ? given.trim() : '';
  if (!name) {
    throw new RequestError('Skill name path parameter is required', 'invalid_skill_name');
  }
  assertLength(name);
  return name;
}

export function readToggledSkills({ skillNames: names }: ParsedBody): string[] {
  const isList = Array.isArray(names) && names.length > 0;
  // The limit counts the names as sent, before duplicates are dropped.
  if (!isList || names.length > MAX_WORKSPACE_SKILL_BATCH_SIZE || !names.every(isText)) {
    throw new RequestError(
      `\`skillNames\` must be a non-empty string array (max ${MAX_WORKSPACE_SKILL_BATCH_SIZE})`,
      'invalid_skill_names',
    );
  }
  // Keyed by lower case, with the first spelling kept as the value: `[' Lint', 'lint', 'Fix']`
  // gives `['Lint', 'Fix']`, in the order of first appearance.
  const wanted = new Map<string, string>();
  for (const name of names.map(each => each.trim())) {
    if (!name) throw new RequestError('Skill names must not be empty', 'invalid_skill_name');
    assertLength(name);
    const key = name.toLowerCase();
    if (!wanted.has(key)) wanted.set(key, name);
  }
  return [...wanted.values()];
}

export function readEnabled({ enabled }: ParsedBody): boolean {
  if (typeof enabled === 'boolean') return enabled;
  throw new RequestError('`enabled` must be true or false', 'invalid_enabled');
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}

function assertLength(name: string): void {
  if (name.length <= MAX_WORKSPACE_SKILL_NAME_LENGTH) return;
  throw new RequestError(
    `A skill name has at most ${MAX_WORKSPACE_SKILL_NAME_LENGTH} characters`,
    'invalid_skill_name',
  );
}

const MAX_WORKSPACE_SKILL_BATCH_SIZE = 100;
const MAX_WORKSPACE_SKILL_NAME_LENGTH = 64;
