/*
 * Lists the skills that discovery has found, each with a switch. What was found comes in from
 * outside as `external`, while what is enabled is part of the settings draft, so a switch edits
 * the draft and the new value returns through `useSettings`. The two are joined by the skill's
 * path.
 */
import { SettingsNote, SettingsRow } from '../SettingsCard.tsx';
import { useSettings, type SettingsTabProps } from '../SettingsScreen.ts';
import { Switch } from '../../kit/controls/Switch.tsx';
import { shortenPathTail } from './itemKinds.ts';
import type { ExternalSkillList } from './useExternalSkills.ts';
import './ExternalSkills.css';

interface ExternalSkillsProps extends SettingsTabProps {
  external: ExternalSkillList;
}

/** Other tools' skills stay in their folders; here they are only switched on for our agent. */
export function ExternalSkills({ screen, external }: ExternalSkillsProps) {
  // Keyed by path, not by `id`. A skill without an entry counts as off, because the switch
  // compares with `true`.
  const enabledByPath = useSettings(screen, state => state.draft.rulesSkillsCommands.externalSkillEnabled);
  const { isOn, isDiscovering, skills, error } = external;
  const setEnabled = (path: string, enabled: boolean) =>
    screen.edit(draft => {
      // The library is taken from the draft that `edit` passes in, not from the last render, so
      // two quick switches do not undo each other.
      const library = draft.rulesSkillsCommands;
      // A copy on each level leaves the old draft untouched. Switching off stores `false` and does
      // not remove the entry.
      const externalSkillEnabled = { ...library.externalSkillEnabled, [path]: enabled };
      return { ...draft, rulesSkillsCommands: { ...library, externalSkillEnabled } };
    });
  return (
    <section className="external-skills" aria-label="Discovered External Skills">
      <header>
        <h4>Discovered External Skills</h4>
        <p>Enable any discovered skill to make it available in Orvanteel.</p>
      </header>
      {error && <SettingsNote kind="error">{error}</SettingsNote>}
      {!isOn && <p className="settings-empty">Turn on discovery above to load external skills.</p>}
      {isOn &&
        skills.map(({ id, name, source, path, summary }) => (
          <SettingsRow
            key={id}
            title={name}
            subtitle={
              <>
                <div title={path}>
                  {source} | {shortenPathTail(path)}
                </div>
                {summary && (
                  <div className="external-skill-summary" title={summary}>
                    {summary}
                  </div>
                )}
              </>
            }
          >
            <Switch
              label={`Enable ${name}`}
              checked={enabledByPath[path] === true}
              onChange={enabled => setEnabled(path, enabled)}
            />
          </SettingsRow>
        ))}
      {isOn && !isDiscovering && !error && skills.length === 0 && (
        <p className="settings-empty">No external skills discovered.</p>
      )}
    </section>
  );
}
