/*
 * Takes a permission rule from typing to the choice of where it is kept. The typed text is judged
 * on Enter: an error holds the user at the field, while a warning goes into the shared step values
 * and brings up a confirmation before the scope. Nothing is stored here, since the last step hands
 * rule and scope to onAdd, and leaving the first step calls onBack.
 */
import type { PermissionRuleType } from '@tarn-code/core/config/valueTypes';
import { type ReactNode, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { judgeNewRule } from '../../../slashCommands/shared/permissionRules.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { ConfirmStep } from '../parts/ConfirmStep.tsx';
import { DescriptiveRadioButtonSelect } from '../parts/DescriptiveRadioButtonSelect.tsx';
import { LineField } from '../parts/LineField.tsx';
import { useSteps } from '../parts/useSteps.ts';
import { getPermScopeItems } from './ruleDescriptions.ts';

interface AddRuleStepsProps {
  type: PermissionRuleType;
  width: number;
  height: number;
  toolNames: readonly string[];
  /** The project's settings count here. */
  hasProjectSettings: boolean;
  onAdd: (rule: string, scope: 'project' | 'user') => void;
  onBack: () => void;
}

/** The rule, what has to be said about it, and where it is kept. */
export function AddRuleSteps(props: AddRuleStepsProps): ReactNode {
  const { type, width, height, toolNames, hasProjectSettings, onAdd, onBack } = props;
  const [error, setError] = useState<string>();
  // With an empty warning the middle step is left out both ways: next goes from 'rule' to 'scope',
  // and back from 'scope' to 'rule'.
  const { step, values, next, back } = useSteps(
    ['rule', 'warning', 'scope'],
    { rule: '', warning: '' },
    (each, { warning }) => each !== 'warning' || warning !== '',
  );
  const goBack = () => {
    if (!back()) onBack();
  };
  // The list of scopes is given no escape callback, unlike the field, so Escape is caught here and
  // only during that step.
  useKeypress(
    key => {
      if (keyMatchers.escape(key)) goBack();
    },
    { isActive: step === 'scope' },
  );
  if (step === 'rule') {
    return (
      <LineField
        width={width}
        initialText={values.rule}
        placeholder="Bash(git *)"
        error={error}
        onChange={() => setError(undefined)}
        onSubmit={text => {
          const rule = text.trim();
          const verdict = judgeNewRule(rule, type, toolNames);
          setError(verdict.error);
          // The warning is written even when it is empty. Otherwise one from an earlier rule would
          // survive a way back and ask about the new rule.
          if (!verdict.error) next({ rule, warning: verdict.warning ?? '' });
        }}
        onEscape={onBack}
      />
    );
  }
  if (step === 'warning') {
    return (
      <ConfirmStep
        width={width}
        height={height}
        question={`${values.rule}\n${values.warning}`}
        yesLabel={t('Save it anyway')}
        onAnswer={isConfirmed => (isConfirmed ? next() : goBack())}
      />
    );
  }
  return (
    <DescriptiveRadioButtonSelect
      items={getPermScopeItems().filter(({ value }) => value === 'user' || hasProjectSettings)}
      maxRows={height}
      onSelect={scope => onAdd(values.rule, scope)}
    />
  );
}
