import { ApprovalMode, readApprovalMode } from '@tarn-code/core/config/approvalMode';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { AuthType } from '@tarn-code/core/models/authType';
import { sanitizeProviderBaseUrl } from '@tarn-code/core/models/providerUrl';
import type { Settings } from './settingsSchema/settingsSchema.ts';

const logger = createDebugLogger('WORKSPACE_PROVIDERS');

/** As clients of the daemon see it: without a readable setting the answer is "auto". */
export function resolveApprovalMode(settings: Settings): ApprovalMode {
  const value: unknown = settings.tools?.approvalMode;
  const mode = readApprovalMode(value);
  if (mode === undefined && typeof value === 'string' && value.trim() !== '') {
    logger.warn(
      `[workspace-providers-status] unrecognized approvalMode "${value}", falling back to auto`,
    );
  }
  return mode ?? ApprovalMode.AUTO;
}

/** The provider and the models in use; a field is there only when it has a value. */
export interface CurrentProvider {
  authType?: string;
  modelId?: string;
  baseUrl?: string;
  fastModelId?: string;
  visionModelId?: string;
}

export function buildCurrent(
  authType?: AuthType,
  modelId?: string,
  baseUrl?: string,
  fastModelId?: string,
  visionModelId?: string,
): CurrentProvider | undefined {
  const current: CurrentProvider = {
    ...(authType && { authType }),
    ...(modelId && { modelId }),
    ...(baseUrl && { baseUrl: sanitizeProviderBaseUrl(baseUrl) }),
    ...(fastModelId && { fastModelId }),
    ...(visionModelId && { visionModelId }),
  };
  return Object.keys(current).length > 0 ? current : undefined;
}

/** Removes user names and passwords from every URL in a text. */
export function sanitizeProviderWarning(warning: string): string {
  let sanitized = '';
  let position = 0;
  for (;;) {
    const url = findNextUrlStart(warning, position);
    if (!url) return sanitized + warning.slice(position);
    const end = findUrlSegmentEnd(warning, url.start, url.marker);
    sanitized +=
      warning.slice(position, url.start) +
      sanitizeProviderWarningSegment(warning.slice(url.start, end), url.marker.length);
    position = end;
  }
}

export function findUrlSegmentEnd(text: string, start: number, marker: string): number {
  const from = start + marker.length;
  const lineEnd = text.slice(from).search(/[\r\n]/);
  const nextUrl = findNextUrlStart(text, from)?.start ?? text.length;
  return Math.min(lineEnd === -1 ? text.length : from + lineEnd, nextUrl);
}

export function sanitizeProviderWarningSegment(segment: string, markerLength: number): string {
  const marker = segment.slice(0, markerLength);
  const rest = segment.slice(markerLength);
  const at = endOfUserInfo(rest);
  if (at !== undefined && /[\p{L}\p{N}.[\]-]/u.test(rest.charAt(at + 1))) {
    return marker + rest.slice(at + 1);
  }
  return segment.replace(URL_LIKE_PATTERN, sanitizeProviderBaseUrl);
}

/** The at sign that ends the user information; a password may hold further ones. */
function endOfUserInfo(text: string): number | undefined {
  const first = text.indexOf('@');
  if (first === -1 || !hasCredentialPrefix(text.slice(0, first))) return undefined;
  const authorityEnd = text.slice(first).search(/[/?#\s]/);
  return text.lastIndexOf('@', authorityEnd === -1 ? text.length : first + authorityEnd);
}

function hasCredentialPrefix(text: string): boolean {
  return !/[\s/?#]/.test(text);
}

/** With its scheme, or from the slashes on where a word begins with them. */
const URL_START = /[a-z][a-z0-9+.-]*:\/\/|(?<![^\s"'`(<=,])\/\//gi;
const URL_LIKE_PATTERN = /[a-z][a-z0-9+.-]*:\/\/[^\s"'`<>]+/gi;

function findNextUrlStart(
  text: string,
  from: number,
): { start: number; marker: string } | undefined {
  URL_START.lastIndex = from;
  const match = URL_START.exec(text);
  return match ? { start: match.index, marker: match[0] } : undefined;
}
