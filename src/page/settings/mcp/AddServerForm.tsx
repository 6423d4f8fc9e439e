/*
 * Collects the details of one MCP server as plain text and hands them over as a config. The text
 * stays as typed until submit, which trims it, splits the arguments, checks that there is a name
 * and a command or URL, and waits for onSave. Problems go to onProblem, since the form shows none
 * itself. The fields are cleared once onSave answers true.
 */
import { useRef, useState, type SubmitEvent } from 'react';
import type { McpServerConfig } from '../../../protocol/settings/settingsRequests.ts';
import { Button } from '../../kit/controls/Button.tsx';
import { LabelledField } from '../../kit/controls/LabelledField.tsx';

const EMPTY_FORM = { name: '', command: '', args: '', url: '' };

const fields = [
  { key: 'name', label: 'Name', placeholder: 'filesystem' },
  { key: 'command', label: 'Command', placeholder: 'npx' },
  {
    key: 'args',
    label: 'Args (space-separated)',
    placeholder: '-y @modelcontextprotocol/server-filesystem /path/to/folder',
  },
  { key: 'url', label: 'URL (optional)', placeholder: 'https://example.com/mcp' },
] as const;

interface AddServerFormProps {
  isSaving: boolean;
  onProblem: (problem: string) => void;
  /** Answers whether it is saved. */
  onSave: (name: string, server: McpServerConfig) => Promise<boolean>;
}

/** Saving under the name of a server that is there already replaces what is shown of it. */
export function AddServerForm({ isSaving, onProblem, onSave }: AddServerFormProps) {
  const [form, setForm] = useState(EMPTY_FORM);
  const formRef = useRef<HTMLFormElement>(null);

  const submit = async (event: SubmitEvent) => {
    event.preventDefault();
    const [name, command, url] = [form.name.trim(), form.command.trim(), form.url.trim()];
    // Dropping empty pieces takes care of outer and empty input: ' -y  pkg ' becomes ['-y',
    // 'pkg'], and '' becomes [] instead of [''].
    const args = form.args.split(/\s+/).filter(Boolean);
    onProblem('');
    if (!name) return onProblem('Server name is required.');
    if (!command && !url) return onProblem('Provide command or URL for MCP server.');
    // Spreading '' or false adds nothing, so a field left empty is missing from the config instead
    // of being an empty string.
    const server = { ...(command && { command }), ...(args.length > 0 && { args }), ...(url && { url }) };
    // After a failure the text stays, to be corrected and sent again.
    if (!(await onSave(name, server))) return;
    setForm(EMPTY_FORM);
    // There the next one begins.
    const fields = formRef.current;
    // Whoever has moved the focus out of the form while it was saving keeps it where it is.
    if (fields?.contains(document.activeElement)) fields.querySelector('input')!.focus();
  };

  return (
    <form ref={formRef} className="mcp-form" onSubmit={event => void submit(event)}>
      {fields.map(({ key, ...field }) => (
        <LabelledField
          key={key}
          {...field}
          value={form[key]}
          readOnly={isSaving}
          onChange={event => setForm({ ...form, [key]: event.target.value })}
        />
      ))}
      <Button type="submit" primary pending={isSaving && 'Saving...'}>
        Save server
      </Button>
    </form>
  );
}
