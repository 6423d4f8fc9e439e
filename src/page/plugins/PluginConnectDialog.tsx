/*
 * Collects what a plugin needs for its connection and hands it to the caller. The form describes
 * the inputs, the values typed so far are kept here by input id, and connectValues decides both
 * whether they suffice and what is submitted. The caller runs the connection and reports back
 * through pending and failure; a new failure object clears the sensitive values but leaves the
 * rest to be corrected.
 */
import { useState } from 'react';
import { Lock } from 'lucide-react';
import type { PluginConnectForm, PluginListingRow } from '../../protocol/settings/plugins.ts';
import { Icon } from '../kit/controls/Icon.tsx';
import { connectValuesValid, filledValues } from './connectValues.ts';
import { LabelledField } from '../kit/controls/LabelledField.tsx';
import { OwnGoogleAppGuide } from './OwnGoogleAppGuide.tsx';
import { PluginDialog } from './PluginDialog.tsx';
import { PluginIcon } from '../kit/controls/PluginIcon.tsx';

interface PluginConnectDialogProps {
  plugin: PluginListingRow;
  form: PluginConnectForm;
  pending: boolean;
  /** A new object for each failure. */
  failure: { text: string };
  onCancel: () => void;
  onSubmit: (values: Record<string, string>) => void;
}

export function PluginConnectDialog(props: PluginConnectDialogProps) {
  const { plugin, form, pending, failure, onCancel, onSubmit } = props;
  const { inputs, google } = form;
  // Starts empty, so an untouched input has no entry and its field falls back to an empty string.
  // That keeps the fields controlled from the start.
  const [values, setValues] = useState<Record<string, string>>({});
  // Remembers which failure has been dealt with, so that the check below acts once for each new
  // object.
  const [lastFailure, setLastFailure] = useState(failure);
  // Setting state while rendering makes React render again right away, before the old secrets are
  // drawn with the new error. The comparison ends that loop, and it goes by identity, so the same
  // text in a new object counts as a new failure.
  if (failure !== lastFailure) {
    setLastFailure(failure);
    // Secrets that didn't work aren't kept.
    const secrets = new Set(inputs.filter(({ sensitive }) => sensitive).map(({ id }) => id));
    // With values {client: 'a', secret: 'b'} and secret marked sensitive, {client: 'a'} remains. A
    // failure with empty text, such as one that resets an earlier error, clears nothing.
    if (failure.text)
      setValues(Object.fromEntries(Object.entries(values).filter(([id]) => !secrets.has(id))));
  }
  // An input of the register stage means that the sign-in continues in the browser once the values
  // are submitted, so the note changes from storage to that next step.
  const goesOnInBrowser = pending && inputs.some(({ stage }) => stage === 'register');
  return (
    <PluginDialog
      title={`Connect ${plugin.name}`}
      icon={<PluginIcon url={plugin.iconUrl} size={32} />}
      submitLabel="Connect"
      pending={pending ? 'Connecting…' : ''}
      canSubmit={connectValuesValid(inputs, values)}
      failure={failure}
      onSubmit={() => onSubmit(filledValues(inputs, values))}
      onCancel={onCancel}
      note={
        goesOnInBrowser ? (
          <p className="plugin-dialog-note" role="status">
            Finish signing in in your browser.
          </p>
        ) : (
          <p className="plugin-dialog-note">
            <Icon of={Lock} size={14} />
            Stored encrypted on this computer
          </p>
        )
      }
    >
      {google && <OwnGoogleAppGuide {...google} />}
      {inputs.map(({ id, title, help, required, sensitive }) => (
        <LabelledField
          key={id}
          label={required ? title : `${title} (optional)`}
          help={help}
          type={sensitive ? 'password' : 'text'}
          disabled={pending}
          value={values[id] ?? ''}
          onChange={event => setValues({ ...values, [id]: event.target.value })}
        />
      ))}
    </PluginDialog>
  );
}
