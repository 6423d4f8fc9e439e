/*
 * Renders the settings tab for rules, skills and commands: a card with the scope filter and the
 * switch for third-party discovery, then one card for each kind. Two sources feed it, the item
 * store, whose scope and loading state it subscribes to, and the hook that looks for external
 * skills. A click on a scope goes to the store, which reloads its lists and so brings the new
 * state back here. Mounting starts a load, and unmounting tells the store to drop the visit's
 * state.
 */
import { useEffect, useState } from 'react';
import { useStore } from '../../state/store/useStore.ts';
import { SettingsCard, SettingsRow } from '../SettingsCard.tsx';
import { useSettings, type SettingsTabProps } from '../SettingsScreen.ts';
import { Switch } from '../../kit/controls/Switch.tsx';
import { ExternalSkills } from './ExternalSkills.tsx';
import { scopedItemKinds } from './itemKinds.ts';
import { KindCard } from './KindCard.tsx';
import type { ScopeFilter } from './LibraryItems.ts';
import { useExternalSkills } from './useExternalSkills.ts';
import './LibrarySettings.css';

const scopes: { value: ScopeFilter; label: string }[] = [
  { value: 'all', label: 'All' },
  { value: 'user', label: 'User' },
  { value: 'project', label: 'Project' },
];

/** The rules, skills and commands of the user and of the project, and the skills of other agent tools. */
export function LibrarySettings({ screen }: SettingsTabProps) {
  const hasWorkspace = useSettings(screen, state => state.loadedWorkspaceRoot !== '');
  // Taken once per mount, so that the effects below keep the same store and don't load again on
  // every render.
  const [items] = useState(() => screen.libraryItems());
  const scope = useStore(items, state => state.scope);
  const isLoading = useStore(items, state => state.isLoading);
  const external = useExternalSkills(screen);
  // A repeated discovery keeps the earlier skills until it has answered, so the status goes on
  // showing their count; "Discovering skills..." appears while there are none.
  const { isOn, isDiscovering, skills } = external;

  useEffect(() => {
    // A list that fails ends up as an error in the store instead of a rejection, so nothing has to
    // be caught here.
    void items.load();
    return () => items.leave();
  }, [items]);
  // Without a workspace the project button is disabled, so a filter left on it would show a choice
  // that can't be made. `setScope` loads by itself, and its load supersedes one that the mount has
  // just begun.
  useEffect(() => {
    if (!hasWorkspace && scope === 'project') items.setScope('user');
  }, [items, hasWorkspace, scope]);

  // Both steps run even if a list fails, since `load` doesn't reject for that. An untouched editor
  // takes over what its file holds now, while typed text stays; the second step does nothing while
  // discovery is off.
  const refreshSkills = async () => {
    await items.load({ resetsEditor: true });
    await external.discover();
  };

  return (
    <>
      <SettingsCard title="Rules + Skills + Commands">
        <div className="library-scopes" role="tablist" aria-label="Library scope filter">
          {scopes.map(({ value, label }) => (
            <button
              key={value}
              type="button"
              role="tab"
              aria-selected={value === scope}
              disabled={value === 'project' && !hasWorkspace}
              onClick={() => items.setScope(value)}
            >
              {label}
            </button>
          ))}
        </div>
        <SettingsRow
          title="Discover third-party skills, tools, and configs"
          subtitle="Scans Codex, Claude, .agents, and .cursor skill directories and keeps them read-only."
        >
          <Switch label="Discover third-party skills and tools" checked={isOn} onChange={external.setOn} />
        </SettingsRow>
        <p className="library-discovery" role="status">
          {!isOn
            ? 'Third-party discovery is off.'
            : skills.length > 0
              ? `${skills.length} skills discovered.`
              : isDiscovering
                ? 'Discovering skills...'
                : 'No external skills found.'}
        </p>
      </SettingsCard>
      {scopedItemKinds.map(kind => (
        <KindCard
          key={kind}
          kind={kind}
          items={items}
          hasWorkspace={hasWorkspace}
          refresh={
            kind === 'skills' ? { disabled: isLoading || isDiscovering, run: refreshSkills } : undefined
          }
        >
          {kind === 'skills' && <ExternalSkills screen={screen} external={external} />}
        </KindCard>
      ))}
    </>
  );
}
