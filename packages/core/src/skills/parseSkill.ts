/*
 * Turns the text of a skill file into a `SkillConfig`, in two strictly separate phases. First the
 * header is split off and all its required or typed fields are checked, with the faults collected
 * and thrown as one `SkillError`. Only then are values read, by helpers that trim and drop blanks
 * and rely on those checks. Hooks, an odd priority and an empty body are treated more mildly: they
 * cost a warning in the log or are left out, and the skill still loads.
 */
import { validateHookConfig } from '../hooks/hookConfig.ts';
import { type HookEventName, isHookEventName } from '../hooks/hookTypes.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { isRecord } from '../utils/json/isRecord.ts';
import { parseFrontMatter, splitFrontMatter } from '../utils/text/frontMatter.ts';
import { normalizeContent } from '../utils/text/sanitizeText.ts';
import {
  SKILL_NAME_PATTERN,
  type SkillConfig,
  SkillError,
  type SkillHookMatcher,
  type SkillHooks,
  type SkillLevel,
} from './skillConfig.ts';

/** Fails with everything that is wrong with the text. */
export function parseSkillContent(
  content: string,
  filePath: string,
  level: SkillLevel,
): SkillConfig {
  const { frontMatter, body } = splitFrontMatter(normalizeContent(content));
  if (frontMatter === undefined) {
    throw new SkillError(
      'The file does not begin with a header between "---" lines',
      'PARSE_ERROR',
    );
  }
  const header = parseFrontMatter(frontMatter);
  // A null or absent `allowedTools` gives way to the spelling with a hyphen. Only that one may be
  // a single text, which is split here so that the same list check fits both.
  const allowedTools = header['allowedTools'] ?? splitToolList(header['allowed-tools']);
  const { model, paths, requires } = header;
  // The order here is the order in the message. Each finder gives undefined for a good value, and
  // the filter removes those.
  const errors = [
    findNameFault(header['name']),
    findTextFault('description', header['description']),
    findListFault('allowedTools', allowedTools),
    findListFault('requires', requires),
    model === undefined || typeof model === 'string' ? undefined : '"model" must be a string',
    ...findPathFaults(paths),
  ].filter(error => error !== undefined);
  if (errors.length > 0) throw new SkillError(errors.join('; '), 'PARSE_ERROR');

  if (!body.trim()) log.warn(`${filePath}: Skill body is empty`);
  const priority = readPriority(header['priority'], filePath);
  const globs = readTexts(paths);
  // What the agent has written for itself gives it no rights.
  const isOwnWork = header['source'] === 'auto-skill';
  // Empty hooks stand for none at all, so that the key is left out below.
  const hooks = isRecord(header['hooks']) && !isOwnWork ? parseHooksConfig(header['hooks']) : {};
  const whenToUse = readHeaderText(header['when-to-use']);
  const argumentHint = readHeaderText(header['argument-hint']);
  const ownModel = readHeaderText(model);
  // Optional keys are spread in only when they have a value, so a reader can test for undefined.
  // An empty `allowedTools` list is kept, unlike empty `paths`. The two switches react only to a
  // real boolean: the text "false" for `user-invocable` leaves the skill invocable.
  return {
    filePath,
    level,
    body: body.trim(),
    name: readHeaderText(header['name']) ?? '',
    description: readHeaderText(header['description']) ?? '',
    userInvocable: header['user-invocable'] !== false,
    modelInvocable: header['disable-model-invocation'] !== true,
    ...(allowedTools !== undefined && !isOwnWork && { allowedTools: readTexts(allowedTools) }),
    ...(requires !== undefined && { requires: readTexts(requires) }),
    ...(priority !== undefined && { priority }),
    ...(ownModel && ownModel !== 'inherit' && { model: ownModel }),
    ...(globs.length > 0 && { paths: globs }),
    ...(Object.keys(hooks).length > 0 && { hooks }),
    ...(whenToUse && { whenToUse }),
    ...(argumentHint && { argumentHint }),
  };
}

/** What can't be used costs only itself. */
export function parseHooksConfig(hooksRaw: Record<string, unknown>): SkillHooks {
  const hooks: { [Event in HookEventName]?: SkillHookMatcher[] } = {};
  for (const [event, definitions] of Object.entries(hooksRaw)) {
    if (!isHookEventName(event)) log.warn(`Unknown hook event: ${event}, skipping`);
    else if (!Array.isArray(definitions)) {
      log.warn(`Hooks for ${event} must be an array, skipping`);
    } else {
      // A bad definition gives an empty list, which `flatMap` makes vanish. An event left with no
      // matchers gets no key, and the caller counts keys to see whether there are hooks.
      const matchers = definitions.flatMap(definition => readMatcher(definition, event));
      if (matchers.length > 0) hooks[event] = matchers;
    }
  }
  return hooks;
}

function readMatcher(definition: unknown, event: HookEventName): SkillHookMatcher[] {
  if (!isRecord(definition)) {
    log.warn(`Invalid matcher in ${event}, skipping`);
    return [];
  }
  const { matcher, sequential } = definition;
  const listed: unknown[] = Array.isArray(definition['hooks']) ? definition['hooks'] : [];
  // Hooks are judged one by one, so a valid one survives next to an invalid one. A matcher without
  // any valid hook is dropped whole.
  const hooks = listed.filter(hook => validateHookConfig(hook, event, 'a skill'));
  if (hooks.length === 0) return [];
  return [
    {
      hooks,
      ...(typeof matcher === 'string' && matcher && { matcher }),
      ...(sequential === true && { sequential }),
    },
  ];
}

function findNameFault(name: unknown): string | undefined {
  const fault = findTextFault('name', name);
  // A missing or blank name is reported as just that, without a second complaint about its
  // characters. The name is trimmed before the test because the result holds it trimmed too.
  if (fault || SKILL_NAME_PATTERN.test(String(name).trim())) return fault;
  return '"name" must be made of letters, digits, "_", ":", "." and "-", at most 64';
}

function findTextFault(key: string, value: unknown): string | undefined {
  if (typeof value !== 'string') return `Missing or invalid "${key}" field`;
  return value.trim() ? undefined : `"${key}" cannot be empty`;
}

function findListFault(key: string, value: unknown): string | undefined {
  // Only undefined counts as absent; null is refused as not being an array.
  if (value === undefined) return undefined;
  if (!Array.isArray(value)) return `"${key}" must be an array`;
  const isText = value.every(each => typeof each === 'string');
  return isText ? undefined : `"${key}" must contain only strings`;
}

function findPathFaults(paths: unknown): Array<string | undefined> {
  if (paths === undefined) return [];
  if (!Array.isArray(paths)) return ['"paths" must be an array of glob patterns'];
  return readTexts(paths).map(pattern => {
    // With backslashes turned round, one check serves both styles: `src\..\..\x` becomes
    // `src/../../x` and is refused for its `..` segment. A name such as `a..b` passes, since whole
    // segments are compared. The message quotes the pattern as it was written.
    const path = pattern.replaceAll('\\', '/');
    if (/^(?:\/|[a-z]:)/i.test(path)) {
      return `"paths" entry "${pattern}" looks absolute; patterns are project-root-relative — drop the leading slash / drive letter`;
    }
    return path.split('/').includes('..')
      ? `"paths" entry "${pattern}" contains a ".." segment that escapes the project root; patterns must stay within the project`
      : undefined;
  });
}

function readPriority(value: unknown, filePath: string): number | undefined {
  // An empty value counts as not set and brings no warning.
  if (value === undefined || value === '') return undefined;
  if (typeof value === 'number' && Number.isFinite(value)) return value;
  log.warn(`Ignoring invalid priority value in ${filePath}: expected a finite number.`);
  return undefined;
}

/** Other programs know this spelling, and write one text: `Read, Bash(git add *)`. Without its end, a rule is none. */
function splitToolList(value: unknown): unknown {
  // A match is a name, then perhaps a part in parentheses, in which commas and spaces do not
  // separate. `Read, Bash (git add:*) Grep` gives `Read`, `Bash (git add:*)` and `Grep`. A match
  // may end in a space, which `readTexts` trims later. An unclosed parenthesis takes everything up
  // to the end, so its rest is not taken for further tools.
  return typeof value === 'string' ? value.match(/[^\s,()]+\s*(?:\([^)]*(?:\)|$))?/g) : value;
}

/**
 * Entries that are not texts are converted, and blank ones dropped. Anything but an array gives an
 * empty list.
 */
function readTexts(value: unknown): string[] {
  const entries: unknown[] = Array.isArray(value) ? value : [];
  return entries.map(entry => String(entry).trim()).filter(Boolean);
}

function readHeaderText(value: unknown): string | undefined {
  return typeof value === 'string' ? value.trim() || undefined : undefined;
}

/**
 * The functions above read this only when called, so it may stand below them; a call while the
 * module is still loading would fail.
 */
const log = createDebugLogger('SKILLS');
