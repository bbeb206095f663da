import { redactUrlCredentials } from '@tarn-code/core/utils/network/redactUrl';
import { findVariableReferences } from '../../text/variableReferences.ts';

/**
 * An address or a command without the passwords in it. Which variables stood among them is told: who is to
 * agree to the server has to know what it gets.
 */
export function hideCredentials(text: string, shown: string = redactUrlCredentials(text)): string {
  const hidden = findVariableReferences(text).filter(reference => !shown.includes(reference));
  return hidden.length > 0 ? `${shown} (with ${hidden.join(', ')})` : shown;
}
