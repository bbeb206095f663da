/** What can be chosen for an agent, when it is made and later. */
import type { Config } from '@tarn-code/core/config/config';
import { type ReactNode, useEffect, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { RadioButtonSelect } from '../../components/shared/RadioButtonSelect.tsx';
import { SearchList } from '../parts/SearchList.tsx';
import { AGENT_COLORS, listToolChoices, type ToolChoice } from './agentSteps.ts';

interface ToolsFieldProps {
  config: Config;
  width: number;
  height: number;
  /** None stands for all. */
  tools: readonly string[];
  onChange: (tools: readonly string[]) => void;
  onDone: () => void;
  onEscape: () => void;
}

/** Space marks a tool, Return goes on. */
export function ToolsField(props: ToolsFieldProps): ReactNode {
  const { config, width, height, tools, onChange, onDone, onEscape } = props;
  const [choices, setChoices] = useState<readonly ToolChoice[]>([]);
  // If the tools cannot be listed, the rejection is swallowed and the list keeps its single row
  // for all tools.
  useEffect(() => {
    listToolChoices(config).then(setChoices, () => {});
  }, [config]);
  // The empty name belongs to the row for all tools and clears the marks. With ['Read'] marked,
  // toggling 'Grep' gives ['Read', 'Grep'], while toggling 'Read' gives [], which stands for all
  // again. The marks belong to the parent, so each change goes to it as a new array.
  const toggle = (name: string) => {
    if (name === '') onChange([]);
    else if (tools.includes(name)) onChange(tools.filter(tool => tool !== name));
    else onChange([...tools, name]);
  };
  return (
    <SearchList
      width={width}
      height={height}
      rows={[
        { key: '', value: '', label: t('All tools'), isCurrent: tools.length === 0 },
        ...choices.map(({ name, description }) => ({
          key: name,
          value: name,
          label: name,
          description,
          isCurrent: tools.includes(name),
        })),
      ]}
      onToggle={toggle}
      onSelect={onDone}
      onEscape={onEscape}
    />
  );
}

/**
 * A missing color counts as 'auto'. One that is not in AGENT_COLORS gives index -1, which Math.max
 * turns into 0, so the first row is preselected.
 */
export function ColorField({
  color = 'auto',
  maxRows,
  onSelect,
}: {
  color: string | undefined;
  maxRows: number;
  onSelect: (color: string) => void;
}): ReactNode {
  return (
    <RadioButtonSelect
      items={AGENT_COLORS.map(value => ({ key: value, value, label: value }))}
      initialIndex={Math.max(0, AGENT_COLORS.indexOf(color))}
      maxRows={maxRows}
      onSelect={onSelect}
    />
  );
}
