/*
 * Checks an agent definition whose members may hold values of any type, and collects the faults of
 * several members instead of stopping at the first. Each check hands back its findings, which
 * validateConfig merges into one result. Errors alone decide whether a definition is valid;
 * warnings just travel with it. validateOrThrow turns the same errors into a single exception and
 * drops the warnings.
 */
import { resolveModelId } from '../../models/modelSelector.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { findPlaceholders } from '../runtime/promptTemplate.ts';
import type { SubagentConfig } from './subagentConfig.ts';
import { SubagentError } from './subagentError.ts';

export interface ValidationResult {
  isValid: boolean;
  errors: string[];
  warnings: string[];
}

/** As it stands in the file: a member may have any type. */
export type UncheckedConfig = { [Key in keyof SubagentConfig]?: unknown };

interface Findings {
  errors?: string[];
  warnings?: string[];
}

export function validateConfig(config: UncheckedConfig): ValidationResult {
  const { name, description, systemPrompt, tools, model, runConfig } = config;
  const nameFault = findNameFault(name);
  // The order here is the order of the messages. The first three members are required, so they are
  // checked even when undefined. The others are skipped only when undefined: a null for tools or
  // model still reaches its check and is refused.
  const findings: Findings[] = [
    { errors: nameFault ? [nameFault] : [] },
    { errors: isFilled(description) ? [] : ['Description is required and cannot be empty'] },
    validateSystemPrompt(systemPrompt),
    ...(tools === undefined ? [] : [validateTools(tools)]),
    ...(model === undefined ? [] : [validateModel(model)]),
    ...(runConfig === undefined ? [] : [validateRunConfig(runConfig)]),
  ];
  const errors = findings.flatMap(finding => finding.errors ?? []);
  const warnings = findings.flatMap(finding => finding.warnings ?? []);
  return { isValid: errors.length === 0, errors, warnings };
}

/**
 * The second parameter only labels the error; the name that gets checked is still the one in the
 * config.
 */
export function validateOrThrow(config: UncheckedConfig, name = String(config.name ?? '')): void {
  const { errors } = validateConfig(config);
  if (errors.length === 0) return;
  throw new SubagentError(`Validation failed: ${errors.join(', ')}`, 'VALIDATION_ERROR', name);
}

/** Gives what is wrong with a name. */
export function findNameFault(name: unknown): string | undefined {
  // One letter or digit of any script, then up to 49 more characters, which makes 50. "a-b"
  // passes, "-a" does not. With the u flag a letter outside the basic plane counts once, not
  // twice.
  const isGood = typeof name === 'string' && /^[\p{L}\p{N}][\p{L}\p{N}_-]{0,49}$/u.test(name);
  return isGood
    ? undefined
    : 'Name must be made of letters, digits, "-" and "_", at most 50 characters';
}

function validateSystemPrompt(text: unknown): Findings {
  if (!isFilled(text)) return { errors: ['System prompt is required and cannot be empty'] };
  // Blanks around the text don't count: " short " has 5 characters here. Exactly 10 and exactly
  // 10,000 characters pass without a finding.
  const { length } = text.trim();
  const unknown = findPlaceholders(text).filter(key => !FILLED_KEYS.has(key));
  return {
    errors: length < 10 ? ['System prompt must be at least 10 characters long'] : [],
    warnings: [
      ...(length > 10_000
        ? ['System prompt is quite long (>10,000 characters), consider shortening']
        : []),
      ...unknown.map(
        key =>
          `\${${key}} is a placeholder without a value, so the agent can't start. Write $${key} for plain text`,
      ),
    ],
  };
}

/** What each launch has a value for. */
const FILLED_KEYS: ReadonlySet<string> = new Set(['task_prompt', 'hook_context']);

function validateTools(tools: unknown): Findings {
  if (!Array.isArray(tools)) return { errors: ['Tools must be an array of strings'] };
  if (tools.length === 0) {
    return { warnings: ['Empty tools array - subagent will inherit all available tools'] };
  }
  return {
    errors: tools.flatMap((tool: unknown) => {
      // flatMap takes a bare string as one entry and [] as none, so ['glob', 3, ' '] gives two
      // errors.
      if (typeof tool !== 'string') return `Tool name must be a string, got: ${typeof tool}`;
      return tool.trim() ? [] : 'Tool name cannot be empty';
    }),
    warnings:
      new Set(tools).size < tools.length ? ['Duplicate tool names found in tools array'] : [],
  };
}

function validateModel(selector: unknown): Findings {
  if (!isFilled(selector)) return { errors: ['Model must be a non-empty string'] };
  // Has to come before the lookup, so that this word gets a warning and is never resolved as a
  // model.
  if (selector.trim() === 'inherit') {
    const text =
      'Explicit "inherit" is optional because omitting the model uses the main conversation model';
    return { warnings: [text] };
  }
  try {
    // The result is not needed: a selector is accepted if this doesn't throw.
    resolveModelId(selector);
    return {};
  } catch (error) {
    // An empty message is replaced too, which ?? would let through.
    return { errors: [getErrorMessage(error) || 'Invalid model'] };
  }
}

function validateRunConfig(runConfig: unknown): Findings {
  // Object() makes an empty object of null, so taking it apart can't throw and both limits count
  // as not set.
  const { max_time_minutes: minutes, max_turns: turns } = Object(runConfig);
  // A fault is told once where possible: 2.5 turns only fail as no integer, and -1.5 only as not
  // greater than 0.
  return {
    errors: [
      ...findFault('max_time_minutes', minutes),
      ...findFault('max_turns', turns),
      ...(turns > 0 && !Number.isInteger(turns) ? ['max_turns must be an integer'] : []),
    ],
    warnings: [
      ...(minutes > 60 ? ['Very long execution time (>60 minutes) may cause resource issues'] : []),
      ...(turns > 100 ? ['Very high turn limit (>100) may cause long execution times'] : []),
    ],
  };
}

function findFault(name: string, value: unknown): string[] {
  if (value === undefined) return [];
  // NaN is of type number, so it needs a test of its own to get the fitting message.
  if (typeof value !== 'number' || Number.isNaN(value)) return [`${name} must be a number`];
  return value > 0 ? [] : [`${name} must be greater than 0`];
}

function isFilled(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}
