/*
 * Draws the settings tab for the account, the appearance and the tool permissions, with a warning
 * when there is a problem with the login shell. It keeps no state of its own: values are read from
 * `screen` through `useSettings`, and choices go back to `screen`. Appearance changes edit the
 * draft, while permissions have their own setter. A project's own values appear only as text
 * beside the controls, which show the general ones.
 */
import type { SharedSettings } from '../../protocol/settings/settings.ts';
import { Button } from '../kit/controls/Button.tsx';
import { SettingsCard, SettingsNote, SettingsRow } from './SettingsCard.tsx';
import { SettingsChoice } from './SettingsChoice.tsx';
import { SignInButton } from './SignInButton.tsx';
import { useSettings, type SettingsTabProps } from './SettingsScreen.ts';

type General = SharedSettings['general'];

/**
 * `as const` keeps the values as literal types, so that a choice fits the settings field and isn't
 * just any string.
 */
const textSizeOptions = [
  { value: 'small', label: 'Small' },
  { value: 'medium', label: 'Medium' },
  { value: 'large', label: 'Large' },
] as const;
/**
 * The stored theme can also be `editor`, which has no entry here; `themeShownFor` maps it to Auto.
 */
const chatThemeOptions = [
  { value: 'auto', label: 'Auto' },
  { value: 'slate', label: 'Slate' },
  { value: 'ocean', label: 'Ocean' },
  { value: 'light', label: 'Light' },
] as const;
const permissionModeOptions = [
  { value: 'ask', label: 'Ask Every Time' },
  { value: 'always', label: 'Allow Always' },
] as const;

/** All that has no row of its own below; the model is chosen beside the message. */
type Permission = Exclude<keyof General, 'textSize' | 'chatTheme' | 'defaultModel'>;

/**
 * The order of the entries is the order of the rows on screen. Because of the `Record`, a field
 * added to the general settings fails to compile until it gets a text here or is excluded from
 * `Permission`.
 */
const permissions: Record<Permission, { label: string; help: string }> = {
  terminalPermissionMode: {
    label: 'Terminal auto-run',
    help: 'Controls whether terminal tool execution should request approval by default.',
  },
  mcpPermissionMode: {
    label: 'MCP tool auto-run',
    help: 'Controls whether MCP tool calls should request approval by default.',
  },
  fileDeletePermissionMode: {
    label: 'File delete actions',
    help: 'Controls whether delete-file actions should request approval by default.',
  },
};

/** Account, appearance, and what the agent may do without asking. */
export function GeneralSettings({ screen }: SettingsTabProps) {
  const general = useSettings(screen, state => state.draft.general);
  const projectTextSize = useSettings(screen, state => state.projectTextSize);
  const projectChatTheme = useSettings(screen, state => state.projectChatTheme);
  const shellProblem = useSettings(screen, state => state.shellProblem);
  // Starts from the draft that `edit` passes in, not from the `general` of this render, so fields
  // outside `fields` keep the value they have in that draft.
  const change = (fields: Partial<General>) =>
    screen.edit(draft => ({ ...draft, general: { ...draft.general, ...fields } }));
  // A subtitle is built only from the parts that exist. With a project theme of `light`, the
  // sentence "In this project it is light, …" follows the fixed one; without a project theme,
  // `filter(Boolean)` drops the gap and no trailing space is left.
  return (
    <>
      <AccountRows screen={screen} />
      {shellProblem && (
        <SettingsCard label="Login shell">
          <SettingsNote kind="warning">{shellProblem}</SettingsNote>
        </SettingsCard>
      )}
      <SettingsCard
        title="General"
        note="Adjust appearance and safety defaults. Changes are saved automatically."
      >
        <SettingsRow title="Text size" subtitle={projectTextSize && inThisProject(projectTextSize)}>
          <SettingsChoice
            label="Text size"
            options={textSizeOptions}
            value={general.textSize}
            onChange={textSize => change({ textSize })}
          />
        </SettingsRow>
        <SettingsRow
          title="Chat theme"
          subtitle={[
            'Choose the chat color style. Auto follows your system appearance.',
            projectChatTheme && inThisProject(themeShownFor(projectChatTheme)),
          ]
            .filter(Boolean)
            .join(' ')}
        >
          <SettingsChoice
            label="Chat theme"
            options={chatThemeOptions}
            value={themeShownFor(general.chatTheme)}
            onChange={chatTheme => change({ chatTheme })}
          />
        </SettingsRow>
      </SettingsCard>
      <SettingsCard title="Execution Permissions" note="Set the default approval mode for tool actions.">
        {(Object.keys(permissions) as Permission[]).map(permission => {
          // `Object.keys` is typed as plain strings; the cast holds because the table has exactly
          // the keys of `Permission`.
          const { label, help } = permissions[permission];
          // The value comes from the draft like the others, but a new mode goes through
          // `setPermission` and not through `change`.
          return (
            <SettingsRow key={permission} title={label} subtitle={help}>
              <SettingsChoice
                label={label}
                options={permissionModeOptions}
                value={general[permission]}
                onChange={mode => screen.setPermission(permission, mode)}
              />
            </SettingsRow>
          );
        })}
      </SettingsCard>
    </>
  );
}

/**
 * Changes only what is displayed: a stored `editor` stays stored until the user picks a theme. Its
 * result never includes `editor`, so it always matches one of the options.
 */
const themeShownFor = (theme: General['chatTheme']) => (theme === 'editor' ? 'auto' : theme);

/**
 * Takes the stored value and not its label, so the text says "small" where the control says
 * "Small".
 */
const inThisProject = (value: string) => `In this project it is ${value}, as the project's own settings say.`;

function AccountRows({ screen }: SettingsTabProps) {
  // The account may come without a plan name; the empty default then simply falls out of the
  // subtitle below.
  const { signedIn, email, planName = '' } = useSettings(screen, state => state.account);
  // A missing plan name counts as free, and so does a name containing "free" in upper or lower
  // case: "Free Trial" brings up the upgrade row, "Pro" doesn't.
  const isFree = !planName || planName.toLowerCase().includes('free');
  // The subtitle joins what is known: email and plan with a dot between them, or the general text
  // in place of a missing email. Both buttons open billing, and `openBilling` is handed over
  // without its object, so it must not depend on being called as a method of `screen`.
  return (
    <SettingsCard label="Account">
      {signedIn ? (
        <>
          <SettingsRow
            title="Account"
            subtitle={[email || 'Manage your account & billing', planName].filter(Boolean).join(' • ')}
          >
            <Button onClick={screen.openBilling}>Open dashboard</Button>
          </SettingsRow>
          {isFree && (
            <SettingsRow
              highlighted
              title="Upgrade your plan"
              subtitle="Unlock more usage, premium models, and monthly credits."
            >
              <Button primary onClick={screen.openBilling}>
                Upgrade
              </Button>
            </SettingsRow>
          )}
        </>
      ) : (
        <SettingsRow title="Sign in" subtitle="Sign in to get started with Orvanteel's AI features.">
          <SignInButton screen={screen} />
        </SettingsRow>
      )}
    </SettingsCard>
  );
}
