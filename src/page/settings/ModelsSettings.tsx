/*
 * Lists the models that the service gave, narrowed by a search, each with a switch. Only the
 * search text is kept here; whether a model is on is worked out from the draft and the model
 * itself. A switch goes through `screen.switchModel`, which changes the draft at once and saves it
 * later, so the row follows without waiting for the save.
 */
import { memo, useState } from 'react';
import { Brain } from 'lucide-react';
import { isModelEnabled } from '../../protocol/settings/modelValues.ts';
import type { ModelOption } from '../../protocol/settings/settingsRequests.ts';
import { Icon } from '../kit/controls/Icon.tsx';
import { RevealedName } from '../kit/text/RevealedName.tsx';
import { SearchField } from '../kit/controls/SearchField.tsx';
import { NothingReceived } from './NothingReceived.tsx';
import { SettingsCard, SettingsNote, SettingsRow } from './SettingsCard.tsx';
import { useSettings, type SettingsTabProps } from './SettingsScreen.ts';
import { Switch } from '../kit/controls/Switch.tsx';
import './ModelsSettings.css';

/** Which models the conversations offer. */
export function ModelsSettings({ screen }: SettingsTabProps) {
  const models = useSettings(screen, state => state.models);
  // From the draft and not from what is stored, so a switch moves before its save is answered.
  const choice = useSettings(screen, state => state.draft.models);
  const gatewayStatuses = useSettings(screen, state => state.gatewayStatuses);
  const [search, setSearch] = useState('');

  // Ids of the gateways that are signed in to. A row gets its sign-in remark when at least one of
  // the model's `availableGatewayIds` is among them; a model without such a list gets none.
  const connected = new Set(
    gatewayStatuses.filter(status => status.connected).map(({ gatewayId }) => gatewayId),
  );
  // " GPT " searches for "gpt", in the label as well as the value. An empty text is contained in
  // every other, so without a search all models match.
  const wanted = search.trim().toLowerCase();
  const matching = models.filter(({ label, value }) =>
    [label, value].some(text => text.toLowerCase().includes(wanted)),
  );
  return (
    <SettingsCard title="Models" note="Toggle which models appear in chat model selection.">
      {models.length > 0 && (
        <div className="settings-search">
          <SearchField
            placeholder="Search models"
            aria-label="Search models"
            value={search}
            onSearch={setSearch}
            onKeyDown={event => {
              // With text in the field, Escape is used up here and only clears it. With an empty
              // field it goes on to whatever else listens for the key.
              if (event.key !== 'Escape' || !search) return;
              event.preventDefault();
              event.stopPropagation();
              setSearch('');
            }}
          />
        </div>
      )}
      {matching.map(model => (
        <ModelRow
          key={model.value}
          model={model}
          isEnabled={isModelEnabled(model, choice)}
          usesGateway={model.availableGatewayIds?.some(id => connected.has(id)) === true}
          screen={screen}
        />
      ))}
      {models.length === 0 && (
        <NothingReceived screen={screen}>No models were provided by backend bootstrap.</NothingReceived>
      )}
      {models.length > 0 && matching.length === 0 && (
        <SettingsNote>{`No models match "${search}"`}</SettingsNote>
      )}
    </SettingsCard>
  );
}

interface ModelRowProps extends SettingsTabProps {
  model: ModelOption;
  isEnabled: boolean;
  /** One that the user has signed in to. */
  usesGateway: boolean;
}

/**
 * Each letter typed in the search draws the tab again, and `memo` spares the rows whose props are
 * the same. This is why a row gets the finished boolean `usesGateway`: the set of connected
 * gateways is a new object on every drawing and would defeat the comparison.
 */
const ModelRow = memo(function ModelRow({ model, isEnabled, usesGateway, screen }: ModelRowProps) {
  const { label, value, reasoning } = model;
  return (
    <SettingsRow
      title={
        <>
          <RevealedName name={label} />
          {reasoning && (
            <span
              role="img"
              className="settings-reasoning"
              aria-label="Reasoning model"
              title="Reasoning model"
            >
              <Icon of={Brain} size={14} />
            </span>
          )}
        </>
      }
      subtitle={usesGateway ? `${value} • Will use your local OpenAI Codex sign-in` : value}
    >
      <Switch
        label={`Toggle ${label}`}
        checked={isEnabled}
        onChange={enabled => screen.switchModel(value, enabled)}
      />
    </SettingsRow>
  );
});
