import type { PermissionRuleType } from '../config/valueTypes.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { listBroadReadings } from './broadReadings.ts';
import { isDangerousAllowRule } from './dangerousRules.ts';
import { type PermissionRule, parseRule } from './ruleParser.ts';

export interface ListedRule {
  rule: PermissionRule;
  type: PermissionRuleType;
  scope: 'session' | 'user';
}

export interface SessionRuleOptions {
  /** The project has granted it itself. */
  trustGated?: boolean;
  fromSkill?: boolean;
}

type RuleLists = Record<PermissionRuleType, PermissionRule[]>;

/** The rules of one session: those of the settings, and those that last as long as the session. */
export class SessionRules {
  private readonly isTrusted: () => boolean;
  private readonly persistentRules: RuleLists;
  private readonly sessionRules: RuleLists = { allow: [], ask: [], deny: [] };
  /** Rules that the project has granted itself: they count only in a trusted folder. */
  private readonly trustGated = new Set<string>();
  private strippedAllowRules:
    | { persistent: PermissionRule[]; session: PermissionRule[] }
    | undefined;

  constructor(settings: Record<PermissionRuleType, readonly string[]>, isTrusted: () => boolean) {
    this.isTrusted = isTrusted;
    this.persistentRules = {
      allow: parseAll(settings.allow, 'allow'),
      ask: parseAll(settings.ask, 'ask'),
      deny: parseAll(settings.deny, 'deny'),
    };
  }

  getAll(): PermissionRule[] {
    return (['deny', 'ask', 'allow'] as const).flatMap(type => this.get(type));
  }

  get(type: PermissionRuleType): PermissionRule[] {
    const rules = [...this.getSessionRules(type), ...this.persistentRules[type]];
    return type === 'allow' ? rules : rules.flatMap(readBroadly);
  }

  /** These rules and some more, for a trial. */
  withAllowed(added: readonly string[]): SessionRules {
    const isSetAside = (rule: PermissionRule) =>
      this.strippedAllowRules !== undefined && isDangerousAllowRule(rule);
    const more = parseAll(added, 'allow').filter(rule => !isSetAside(rule));
    const allow = [...this.persistentRules.allow, ...more];
    const persistentRules: RuleLists = { ...this.persistentRules, allow };
    return Object.create(this, { persistentRules: { value: persistentRules } });
  }

  addPersistent(raw: string, type: PermissionRuleType): PermissionRule {
    const rule = parseRuleOf(type, raw);
    if (rule.invalid) {
      warnAboutMalformed(raw, type);
    } else if (type === 'allow' && this.strippedAllowRules && isDangerousAllowRule(rule)) {
      addOnce(this.strippedAllowRules.persistent, rule);
      log.info(`Stashed newly added dangerous persistent allow rule while in AUTO mode: ${raw}`);
    } else {
      addOnce(this.persistentRules[type], rule);
    }
    return rule;
  }

  removePersistent(raw: string, type: PermissionRuleType): void {
    removeByText(this.persistentRules[type], raw);
    // Otherwise it would come back with the others.
    if (type === 'allow' && this.strippedAllowRules) {
      removeByText(this.strippedAllowRules.persistent, raw);
    }
  }

  addForSession(
    raw: string,
    type: PermissionRuleType,
    { trustGated = false, fromSkill = false }: SessionRuleOptions = {},
  ): PermissionRule {
    const rule = { ...parseRuleOf(type, raw), ...(fromSkill && { fromSkill }) };
    if (rule.invalid) {
      warnAboutMalformed(raw, type);
      return rule;
    }
    const isStripped = type === 'allow' && this.strippedAllowRules && isDangerousAllowRule(rule);
    const list = isStripped ? this.strippedAllowRules!.session : this.sessionRules[type];
    const isNew = addOnce(list, rule);
    if (type !== 'allow') return rule;
    if (!trustGated) this.trustGated.delete(raw);
    else if (isNew) this.trustGated.add(raw);
    return rule;
  }

  /** The window goes on with another session, in which no skill has been loaded. */
  forgetSession(): void {
    for (const rules of Object.values(this.sessionRules)) rules.length = 0;
    this.trustGated.clear();
    if (this.strippedAllowRules) this.strippedAllowRules.session = [];
  }

  list(): ListedRule[] {
    return (['deny', 'ask', 'allow'] as const).flatMap(type => [
      ...this.getSessionRules(type).map(rule => ({ rule, type, scope: 'session' as const })),
      ...this.persistentRules[type].map(rule => ({ rule, type, scope: 'user' as const })),
    ]);
  }

  /** The session goes on in another project. */
  forgetProject(): void {
    const isGranted = ({ raw }: PermissionRule) => this.trustGated.has(raw);
    takeOut(this.sessionRules.allow, isGranted);
    takeOut(this.strippedAllowRules?.session ?? [], isGranted);
    this.trustGated.clear();
  }

  /** While a classifier decides, no rule may let any code run past it. */
  stripDangerous(): void {
    const { persistent, session } = this.strippedAllowRules ?? { persistent: [], session: [] };
    this.strippedAllowRules = {
      persistent: [...persistent, ...takeOut(this.persistentRules.allow, isDangerousAllowRule)],
      session: [...session, ...takeOut(this.sessionRules.allow, isDangerousAllowRule)],
    };
  }

  getStripped(): string[] {
    const { persistent, session } = this.strippedAllowRules ?? { persistent: [], session: [] };
    return [...new Set([...persistent, ...session].map(({ raw }) => raw))];
  }

  restoreDangerous(): void {
    const stripped = this.strippedAllowRules;
    if (!stripped) return;
    this.strippedAllowRules = undefined;
    for (const rule of stripped.persistent) addOnce(this.persistentRules.allow, rule);
    for (const rule of stripped.session) addOnce(this.sessionRules.allow, rule);
  }

  private getSessionRules(type: PermissionRuleType): PermissionRule[] {
    if (type !== 'allow' || this.isTrusted()) return this.sessionRules[type];
    return this.sessionRules.allow.filter(rule => !this.trustGated.has(rule.raw));
  }
}

/** Searches ask for the rules with each file. */
function readBroadly(rule: PermissionRule): readonly PermissionRule[] {
  const known = broadReadings.get(rule) ?? [rule, ...listBroadReadings(rule)];
  broadReadings.set(rule, known);
  return known;
}

const broadReadings = new WeakMap<PermissionRule, readonly PermissionRule[]>();

function parseAll(rules: readonly string[], type: PermissionRuleType): PermissionRule[] {
  const parsed: PermissionRule[] = [];
  for (const raw of rules) {
    const rule = parseRuleOf(type, raw);
    if (rule.invalid) warnAboutMalformed(raw, type);
    else addOnce(parsed, rule);
  }
  return parsed;
}

function parseRuleOf(type: PermissionRuleType, raw: string): PermissionRule {
  return { ...parseRule(raw), ...(type !== 'allow' && { restricts: true }) };
}

function warnAboutMalformed(raw: string, type: PermissionRuleType): void {
  log.warn(`Ignoring malformed ${type} rule (unbalanced parentheses): ${raw}`);
}

/** False when the same rule is there. */
function addOnce(rules: PermissionRule[], rule: PermissionRule): boolean {
  if (rules.some(it => it.raw === rule.raw && it.fromSkill === rule.fromSkill)) return false;
  rules.push(rule);
  return true;
}

function removeByText(rules: PermissionRule[], raw: string): void {
  takeOut(rules, rule => rule.raw === raw);
}

function takeOut(
  rules: PermissionRule[],
  isTaken: (rule: PermissionRule) => boolean,
): PermissionRule[] {
  const taken = rules.filter(isTaken);
  rules.splice(0, rules.length, ...rules.filter(rule => !isTaken(rule)));
  return taken;
}

const log = createDebugLogger('PERMISSIONS');
