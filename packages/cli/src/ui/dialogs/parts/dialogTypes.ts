import type { ComponentType } from 'react';
import type { DialogName, DialogParameters } from '../../../slashCommands/model/dialogRequests.ts';
import type { InterfaceSession } from '../../conversation/interfaceSession.ts';

/** What every dialog gets; the rest it finds at the session. */
export interface DialogProps<Name extends DialogName> {
  session: InterfaceSession;
  parameters: DialogParameters[Name];
  width: number;
  /** All rows that it may take. */
  height: number;
  onClose: () => void;
}

export type DialogLoader<Name extends DialogName> = () => Promise<{
  default: ComponentType<DialogProps<Name>>;
}>;
