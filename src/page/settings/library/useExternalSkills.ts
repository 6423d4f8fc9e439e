import { useCallback, useEffect, useState } from 'react';
import type { ThirdPartyDiscovery } from '../../../protocol/settings/settings.ts';
import type { ExternalSkill } from '../../../protocol/settings/settingsRequests.ts';
import { invokeErrorMessage } from '../../kit/requests/invokeErrorMessage.ts';
import { LatestRequest } from '../../kit/requests/LatestRequest.ts';
import { useSettings, type SettingsScreen } from '../SettingsScreen.ts';

export type ExternalSkillList = ReturnType<typeof useExternalSkills>;

const NOTHING = { skills: [] as ExternalSkill[], error: '' };

/** The skills in the folders of other agent tools, as long as the user wants them looked for. */
export function useExternalSkills(screen: SettingsScreen) {
  const isOn = useSettings(screen, state => state.draft.rulesSkillsCommands.thirdPartyDiscovery.enabled);
  const stored = useSettings(screen, state => state.stored);
  const isStoredOn = stored.rulesSkillsCommands.thirdPartyDiscovery.enabled;
  const [found, setFound] = useState(NOTHING);
  const [isRunning, setRunning] = useState(false);
  /** The settings as they were stored when the switch was last turned on. */
  const [switchedOnOver, setSwitchedOnOver] = useState<typeof stored>();
  const [requests] = useState(() => new LatestRequest());

  const discover = useCallback(async () => {
    const isLatest = requests.begin();
    setRunning(true);
    setFound(({ skills }) => ({ skills, error: '' }));
    const next = await screen.request('settings:discoverExternalSkills', {}).then(
      ({ items }) => ({ skills: items ?? [], error: '' }),
      error => ({ skills: [], error: invokeErrorMessage(error) }),
    );
    if (!isLatest()) return;
    setFound(next);
    setRunning(false);
  }, [screen, requests]);

  useEffect(() => {
    // The main process looks where the stored settings say, so it finds nothing until the switch is among them.
    if (isOn && isStoredOn) void discover();
    if (isOn) return;
    requests.cancel();
    setFound(NOTHING);
    setRunning(false);
  }, [isOn, isStoredOn, discover, requests]);

  const setOn = (enabled: boolean) => {
    const change: Partial<ThirdPartyDiscovery> = enabled
      ? { enabled, codex: true, claude: true, agents: true, cursor: true }
      : { enabled };
    setSwitchedOnOver(stored);
    screen.edit(draft => {
      const library = draft.rulesSkillsCommands;
      const thirdPartyDiscovery = { ...library.thirdPartyDiscovery, ...change };
      return { ...draft, rulesSkillsCommands: { ...library, thirdPartyDiscovery } };
    });
  };

  // A project may keep it off whatever is saved here; then the wait ends with the answer to the save.
  const isWaiting = isOn && !isStoredOn && stored === switchedOnOver;
  return {
    isOn,
    setOn,
    discover: async () => {
      if (isOn) await discover();
    },
    isDiscovering: isRunning || isWaiting,
    ...found,
  };
}
