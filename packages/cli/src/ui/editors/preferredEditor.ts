import {
  allowEditorTypeInSandbox,
  type EditorType,
  isValidEditorType,
} from '@tarn-code/core/ide/externalEditors';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';

/** The editor of the user's settings, when it is one that can be used here. */
export function readPreferredEditor(raw: string | undefined): EditorType | undefined {
  if (!raw) return undefined;
  if (!isValidEditorType(raw)) {
    logger.warn(`[usePreferredEditor] invalid preferredEditor value "${raw}", ignoring`);
    return undefined;
  }
  if (!allowEditorTypeInSandbox(raw)) {
    logger.warn(`[usePreferredEditor] editor "${raw}" is not allowed in sandbox mode, ignoring`);
    return undefined;
  }
  return raw;
}

const logger = createDebugLogger('EDITOR');
