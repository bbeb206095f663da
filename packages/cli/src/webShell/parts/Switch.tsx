interface Props {
  label: string;
  hint?: string;
  isOn: boolean;
  onChange: (isOn: boolean) => void;
}

/** Something that is on or off at once, without a button to save it. */
export function Switch({ label, hint, isOn, onChange }: Props) {
  return (
    <div class="setting">
      <label class="choiceLine">
        <span>
          {label}
          {hint && <small>{hint}</small>}
        </span>
        <input
          type="checkbox"
          checked={isOn}
          onChange={event => onChange(event.currentTarget.checked)}
        />
      </label>
    </div>
  );
}
