import { useState } from 'react';
import { useStore } from '../../hooks/useStore.ts';
import { type IsStepNeeded, type WizardState, WizardSteps } from './wizardSteps.ts';

/** The steps of a dialog. The last one shows everything once more before it counts. */
export function useSteps<Step extends string, Values extends object>(
  steps: readonly [Step, ...Step[]],
  values: Values,
  isNeeded?: IsStepNeeded<Step, Values>,
): WizardState<Step, Values> & Pick<WizardSteps<Step, Values>, 'change' | 'next' | 'back'> {
  const [wizard] = useState(() => new WizardSteps(steps, values, isNeeded));
  const { change, next, back } = wizard;
  return { ...useStore(wizard.state), change, next, back };
}
