/*
 * Asks for a GitHub repository and adds it as a plugin marketplace. The typed text goes through
 * repoIn to become a repository, then to onAdd, whose answer says whether something was added and
 * how to show it. The dialog can be closed while that runs, so the outcome is checked against
 * isClosed and against latestAttempts, which outlives any single dialog because it belongs to the
 * module.
 */
import { useEffect, useRef, useState } from 'react';
import { marketplaceRepo } from '../../protocol/settings/marketplaceRepo.ts';
import { parsePluginCommand } from '../state/data/pluginCommands.ts';
import { LabelledField } from '../kit/controls/LabelledField.tsx';
import { ipcErrorText } from './ipcErrorText.ts';
import { PluginDialog } from './PluginDialog.tsx';
import type { AddedMarketplace } from './PluginsPageStore.ts';

interface AddMarketplaceDialogProps {
  /** What the field begins with. */
  repo: string;
  note?: string;
  onAdd: (repo: string) => Promise<AddedMarketplace>;
  onCancel: () => void;
}

/** The latest try to add each repository. One whose dialog was closed takes back what it has added, unless a later one
 *  wants it. */
const latestAttempts = new Map<string, object>();

export function AddMarketplaceDialog({ repo, note, onAdd, onCancel }: AddMarketplaceDialogProps) {
  const [text, setText] = useState(repo);
  const [isAdding, setIsAdding] = useState(false);
  // An object, since the same error can come again.
  const [failure, setFailure] = useState({ text: '' });
  // A ref, not state: add keeps running after the dialog has gone and must read the current value,
  // not the one from its own render. The effect sets it to false again because Strict Mode runs
  // effects twice in development.
  const isClosed = useRef(false);
  useEffect(() => {
    isClosed.current = false;
    return () => void (isClosed.current = true);
  }, []);

  const add = async () => {
    const repo = repoIn(text);
    if (!repo) return setFailure({ text: 'Enter a GitHub repository, such as owner/repo.' });
    // An empty object serves as a unique token, compared by identity. Say "Owner/Repo" is added,
    // the dialog closed, and "owner/repo" added in a new one: both share the key "owner/repo", the
    // second token replaces the first, and so the first try leaves the marketplace in place.
    const attempt = {};
    const key = repo.toLowerCase();
    latestAttempts.set(key, attempt);
    setIsAdding(true);
    setFailure({ text: '' });
    try {
      // With added false nothing is taken back after closing, so a marketplace this try didn't add
      // stays.
      const { added, show } = await onAdd(repo);
      if (!isClosed.current) await show();
      else if (added && latestAttempts.get(key) === attempt)
        await orvanteelDesktop.removePluginMarketplace(repo);
    } catch (error) {
      // Nobody is left to read the error, whether it came from adding or from taking back.
      if (isClosed.current) return;
      setIsAdding(false);
      setFailure({ text: ipcErrorText(error) || 'Could not add this marketplace.' });
    }
  };

  return (
    <PluginDialog
      title="Add marketplace"
      submitLabel="Add"
      pending={isAdding ? 'Adding…' : ''}
      canSubmit={text.trim() !== ''}
      failure={failure}
      onSubmit={() => void add()}
      onCancel={onCancel}
    >
      {note && <p className="plugin-dialog-note">{note}</p>}
      <p className="plugin-dialog-note">
        Only add marketplaces you trust. Orvanteel doesn’t review their plugins.
      </p>
      <LabelledField
        label="GitHub repository"
        placeholder="owner/repo"
        help="Paste owner/repo, its GitHub address, or its “/plugin marketplace add” line."
        disabled={isAdding}
        value={text}
        onChange={event => setText(event.target.value)}
      />
    </PluginDialog>
  );
}

function repoIn(text: string): string | undefined {
  // A recognised command that carries a repository to add supplies it; otherwise the text itself
  // is read as one. Undefined means that no repository was found, and add then reports it without
  // calling onAdd.
  const request = parsePluginCommand(text);
  return marketplaceRepo('add' in request && request.add ? request.add : text);
}
