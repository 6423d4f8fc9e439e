/*
 * Lets the user set the options of a single model profile. It keeps no state: what is shown as
 * chosen is worked out from the value passed in, and each choice yields a whole new value for
 * onChange. The option with the key "thinking" becomes a switch, the others become groups of radio
 * buttons. Notes on the context window and the model follow when the profile has them.
 */
import { ArrowLeft, Check } from 'lucide-react';
import { getBaseModelValue } from '../../../protocol/settings/modelValues.ts';
import { IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { Switch } from '../../kit/controls/Switch.tsx';
import { compactTokenCount } from '../../state/data/modelValues.ts';
import type { ModelEntry, ModelProfile, ModelProfileOption, ModelValue } from '../../rows/types.ts';
import { effectiveModelOptions, effortHint, profileBaseModel, withModelOption } from './modelProfiles.ts';

interface ModelOptionsEditorProps {
  profile: ModelProfile;
  models: readonly ModelEntry[];
  value: ModelValue;
  onChange(value: ModelValue): void;
  onBack(): void;
}

/** The options of one model, in place of the list of models. */
export function ModelOptionsEditor({ profile, models, value, onChange, onBack }: ModelOptionsEditorProps) {
  const { maxContextTokens, description } = profile;
  // The choice is worked into the current value by withModelOption, so callers receive a complete
  // model value rather than a single option.
  const set = (option: ModelProfileOption, choice: string) =>
    onChange(withModelOption(profile, value, option.key, choice));
  // A radio group marks a choice only if the value belongs to this profile's base model. Otherwise
  // `chosen` is undefined and no button is checked, so the options of another model aren't passed
  // off as this one's. Only the effort option can be disabled, with the text of effortHint as the
  // reason.
  return (
    <div className="model-options">
      <div className="model-menu-head">
        <IconButton name="Back to model list" autoFocus onClick={onBack}>
          <Icon of={ArrowLeft} />
        </IconButton>
        <strong>{profile.label || profile.value || profile.defaultModel}</strong>
      </div>
      {profile.options.map(option =>
        option.key === 'thinking' ? (
          <ThinkingSwitch
            key={option.key}
            option={option}
            isOn={effectiveModelOptions(profile, value).thinking === 'on'}
            onChange={isOn => set(option, isOn ? 'on' : 'off')}
          />
        ) : (
          <OptionChoices
            key={option.key}
            option={option}
            chosen={
              getBaseModelValue(value) === profileBaseModel(profile)
                ? effectiveModelOptions(profile, value)[option.key]
                : undefined
            }
            disabledBecause={option.key === 'effort' ? effortHint(profile, models, value) : ''}
            onChoose={choice => set(option, choice)}
          />
        ),
      )}
      {(maxContextTokens || description) && (
        <footer>
          {maxContextTokens && <span>{compactTokenCount(maxContextTokens)} context window</span>}
          {description && <span>{description}</span>}
        </footer>
      )}
    </div>
  );
}

interface ThinkingSwitchProps {
  option: ModelProfileOption;
  isOn: boolean;
  onChange(isOn: boolean): void;
}

/**
 * Turns the two string values of the option into a boolean for the switch; the editor turns the
 * boolean back into 'on' or 'off'.
 */
function ThinkingSwitch({ option, isOn, onChange }: ThinkingSwitchProps) {
  const has = (value: string) => option.values.some(choice => choice.value === value);
  // A switch needs both ends. If the option offers only 'on', for example, there is nothing to
  // switch and the row is left out.
  if (!has('on') || !has('off')) return null;
  const state = isOn ? 'on' : 'off';
  return (
    <div className="model-option model-option-switch">
      <span>{option.label}</span>
      <Switch
        label={`${option.label} ${state}`}
        tooltip={`Thinking ${state}`}
        checked={isOn}
        onChange={onChange}
      />
    </div>
  );
}

interface OptionChoicesProps {
  option: ModelProfileOption;
  /**
   * Undefined when no value is to be marked.
   */
  chosen: string | undefined;
  /** Empty when they can be chosen. */
  disabledBecause: string;
  onChoose(value: string): void;
}

/**
 * One reason governs the whole group: when it isn't empty it becomes the tooltip, and all the
 * buttons are disabled. The mark follows `chosen` alone, so a click shows only once the parent has
 * passed the new value down.
 */
function OptionChoices({ option, chosen, disabledBecause, onChoose }: OptionChoicesProps) {
  return (
    <div
      className="model-option"
      role="radiogroup"
      aria-label={option.label}
      title={disabledBecause || undefined}
    >
      <span className="model-option-label">{option.label}</span>
      {option.values.map(({ value, label }) => (
        <button
          key={value}
          type="button"
          role="radio"
          className="menu-item"
          aria-checked={value === chosen}
          disabled={disabledBecause !== ''}
          onClick={() => onChoose(value)}
        >
          <span className="menu-item-label">{label}</span>
          {value === chosen && <Icon of={Check} />}
        </button>
      ))}
    </div>
  );
}
