/** Which answers a request of the agent has, and what each of them sends back. */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { PermissionOption, PermissionResponse } from '../bridge/channelBridge.ts';
import { sanitizeQuotedText } from '../text/guards.ts';
import { PERMISSION_COPY, type PermissionLocale } from './permissionCopy.ts';
import { localizedScopedAlwaysLabel } from './scopedLabels.ts';

export type PermissionDecision = 'allow_once' | 'allow_always' | 'deny';

/** One choice as a chat shows it. */
export interface PermissionPresentationDecision {
  kind: PermissionDecision;
  label: string;
}

type Options = readonly PermissionOption[];

/** Nothing when the request can't be approved. */
export function permissionPresentationDecisions(
  options: Options,
  locale: PermissionLocale,
): PermissionPresentationDecision[] | undefined {
  // Without an `allow_once` option there is nothing to show, even if the agent offers
  // `allow_always`.
  const approval = approvalOption(options);
  if (!approval) return undefined;
  const copy = PERMISSION_COPY[locale];
  const always = approvalAlwaysOption(options, locale);
  const denial = denialOption(options);
  // A denial is shown even when the agent offers none, because denialResponse can then still
  // answer with "cancelled". "Always" has no such substitute and is left out when it isn't
  // offered.
  const decisions: PermissionPresentationDecision[] = [
    { kind: 'allow_once', label: labelOf(approval, copy.allowOnce, locale) },
    ...(always ? [{ kind: 'allow_always', label: always.label } as const] : []),
    { kind: 'deny', label: denial ? labelOf(denial, copy.deny, locale) : copy.deny },
  ];
  // The labels may be the agent's own text and are cleaned only here. Whoever takes one straight
  // from approvalAlwaysOption or localizedPermissionOptionLabel has to clean it himself.
  return decisions.map(({ kind, label }) => ({ kind, label: sanitizeQuotedText(label, 80) }));
}

/** Nothing when the request doesn't offer the decision. */
export function permissionPresentationResponse(
  options: Options,
  decision: PermissionDecision,
): PermissionResponse | undefined {
  // A denial always gets a response. The other two decisions give undefined if their option is
  // missing.
  if (decision === 'deny') return denialResponse(options);
  // The locale affects only the label, which is dropped here, so "en" finds the same option as the
  // language in which the question was shown.
  const option =
    decision === 'allow_once' ? approvalOption(options) : approvalAlwaysOption(options, 'en');
  return option && { outcome: { outcome: 'selected', optionId: option.optionId } };
}

export function approvalOption(options: Options): PermissionOption | undefined {
  return options.find(({ kind }) => kind === 'allow_once');
}

/** For the project rather than for the user: it reaches less far. */
export function approvalAlwaysOption(
  options: Options,
  locale: PermissionLocale,
): { optionId: string; label: string } | undefined {
  // The scope is read from the end of the id, and the order of the options matters only within one
  // scope. From `proceed_always_user` and `proceed_always_project` the second is taken. If no id
  // ends in either scope, the first `allow_always` option is.
  const always = options.filter(({ kind }) => kind === 'allow_always');
  const find = (scope: string) => always.find(({ optionId }) => optionId.endsWith(scope));
  const option = find('_project') ?? find('_user') ?? always[0];
  if (!option) return undefined;
  const label = labelOf(option, PERMISSION_COPY[locale].allowAlways, locale);
  return { optionId: option.optionId, label };
}

export function denialResponse(options: Options): PermissionResponse {
  const denial = denialOption(options);
  if (!denial) return { outcome: { outcome: 'cancelled' } };
  return { outcome: { outcome: 'selected', optionId: denial.optionId } };
}

/**
 * An option without a kind counts as a denial only if its id is "cancel". describeOutcome in
 * pendingPermissions.ts applies the same rule to the answer that was sent. If the two differed, a
 * refusal could be settled as `resolved_outside_presenter`.
 */
function denialOption(options: Options): PermissionOption | undefined {
  return options.find(
    ({ kind, optionId }) => kind === 'reject_once' || (!kind && optionId === 'cancel'),
  );
}

function labelOf(option: PermissionOption, fallback: string, locale: PermissionLocale): string {
  // A translation goes before the agent's name, and the fallback is used only when that name is
  // blank. In a Chinese chat an unknown name such as "Run it" therefore stays as it is.
  return localizedPermissionOptionLabel(option, locale) ?? (option.name.trim() || fallback);
}

/** Nothing where the agent's own label stays. */
export function localizedPermissionOptionLabel(
  { optionId, name, kind }: PermissionOption,
  locale: PermissionLocale,
): string | undefined {
  if (locale !== 'zh') return undefined;
  const copy = PERMISSION_COPY.zh;
  // Outside `allow_always` the name alone decides, and it has to match exactly.
  if (kind !== 'allow_always') {
    if (['Allow', 'Allow once'].includes(name)) return copy.allowOnce;
    return ['Deny', 'Reject'].includes(name) ? copy.deny : undefined;
  }
  // Here the id and the name must both fit. An id that is known but has an unexpected name gives
  // undefined, so the member sees the agent's wording rather than a translation that might promise
  // another scope.
  switch (optionId) {
    case 'proceed_always_project':
      return (
        localizedScopedAlwaysLabel(name, 'Always Allow in project', copy.allowAlwaysProject) ??
        localizedScopedAlwaysLabel(name, 'Always Allow in this conversation', copy.allowAlwaysHere)
      );
    case 'proceed_always_user':
      return localizedScopedAlwaysLabel(name, 'Always Allow for user', copy.allowAlwaysUser);
    default:
      return optionId === 'proceed_always' && name === 'Allow All Edits'
        ? copy.allowAlways
        : undefined;
  }
}

export function permissionToolName(toolCall: unknown): string {
  const names = [readText(readMember(toolCall, '_meta'), 'toolName'), readText(toolCall, 'kind')];
  // Each name is cleaned before one is chosen, so a `toolName` of which nothing is left gives way
  // to `kind`.
  const found = names.map(name => sanitizeQuotedText(name ?? '', 120)).find(Boolean);
  return found ?? 'unknown';
}

/** The names of the parameters, without their values: "files (2 items), options (object)". */
export function permissionParameterSummary(toolCall: unknown): string | undefined {
  const input = readMember(toolCall, 'rawInput');
  // Input that is no record counts as empty, and both give undefined rather than an empty text.
  const entries = isRecord(input) ? Object.entries(input) : [];
  if (entries.length === 0) return undefined;
  // With { files: [1, 2], options: {}, a: 1, b: 2, c: 3 } the first four are described and one is
  // left over: "files (2 items), options (object), a, b, +1 more".
  const shown = entries.slice(0, SUMMARISED).map(([key, value]) => {
    // Signs of Markdown in a name would change how the rest of the question is shown.
    const name = sanitizeQuotedText(key.replace(/[`~[\]]/g, ''), 48) || 'unknown';
    if (Array.isArray(value))
      return `${name} (${value.length} ${value.length === 1 ? 'item' : 'items'})`;
    return isRecord(value) ? `${name} (object)` : name;
  });
  const others = entries.length - shown.length;
  return [...shown, ...(others > 0 ? [`+${others} more`] : [])].join(', ');
}

/**
 * How many parameters are named, in the order of Object.entries, before the rest is only counted.
 */
const SUMMARISED = 4;
