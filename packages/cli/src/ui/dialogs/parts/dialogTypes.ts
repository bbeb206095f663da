import type { ComponentType } from 'react';
import type { DialogName, DialogParameters } from '../../../slashCommands/model/dialogRequests.ts';
import type { InterfaceSession } from '../../conversation/interfaceSession.ts';
import type { KeypressEvent } from '../../input/keypressEvent.ts';

/** What every dialog gets; the rest it finds at the session. */
export interface DialogProps<Name extends DialogName> {
  session: InterfaceSession;
  parameters: DialogParameters[Name];
  width: number;
  /** All rows that it may take. */
  height: number;
  onClose: () => void;
  /** For a dialog that nobody has asked for: what is typed while it opens belongs to the prompt. */
  onPromptKey?: (key: KeypressEvent | undefined) => void;
}

export type DialogLoader<Name extends DialogName> = () => Promise<{
  default: ComponentType<DialogProps<Name>>;
}>;
