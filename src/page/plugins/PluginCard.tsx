/*
 * Draws one plugin as an entry of a list, with its texts, its origin and a control or state word
 * at the end. An empty button labelled with name and description opens the plugin, while CardEnd
 * decides separately what stands at the right. The card holds no data of its own: busy comes from
 * the caller, and both actions go back to it.
 */
import { memo } from 'react';
import { Download } from 'lucide-react';
import type { PluginListingRow } from '../../protocol/settings/plugins.ts';
import { IconButton } from '../kit/controls/Button.tsx';
import { Icon } from '../kit/controls/Icon.tsx';
import { Spinner } from '../kit/controls/Spinner.tsx';
import { useFocusAfterAction } from '../keyboard/useFocusAfterAction.ts';
import { Badge } from '../kit/controls/Badge.tsx';
import { PluginIcon } from '../kit/controls/PluginIcon.tsx';
import { pluginKindLabel } from './pluginTexts.ts';
import './PluginCard.css';

interface PluginCardProps {
  plugin: PluginListingRow;
  /** This or another plugin is being changed, or the list looks for news. */
  busy: 'self' | 'other' | '';
  /**
   * The card is memoized, so this and onInstall should keep their identity between renders; a new
   * function would draw the card again.
   */
  onOpen: (id: string) => void;
  onInstall: (plugin: PluginListingRow) => void;
}

/** One plugin of the list. The whole card opens it. */
export const PluginCard = memo(function PluginCard({ plugin, busy, onOpen, onInstall }: PluginCardProps) {
  const { id, name, description, publisher, installed, community } = plugin;
  // The hook is told while this very plugin is being changed, since the button that was pressed is
  // disabled or replaced in the course of it.
  const cardRef = useFocusAfterAction<HTMLLIElement>(busy === 'self');
  return (
    <li ref={cardRef} className="plugin-card" data-plugin={id}>
      <button
        type="button"
        className="plugin-card-open"
        aria-label={`${name}, ${description}`}
        onClick={() => onOpen(id)}
      />
      <PluginIcon url={plugin.iconUrl} size={40} />
      <div className="plugin-card-text">
        <h4>
          <span>{name}</span>
          {community && installed && <Badge>Community</Badge>}
        </h4>
        <p className="plugin-card-description">{description}</p>
        <p className="plugin-card-origin">
          {!community?.unread && `${pluginKindLabel(plugin)} · `}By <bdi>{publisher}</bdi>
        </p>
      </div>
      <CardEnd plugin={plugin} busy={busy} onOpen={onOpen} onInstall={onInstall} />
    </li>
  );
});

/**
 * Chooses one of three ends in order: a state word, a button that opens a community plugin, or a
 * button that installs at once.
 */
function CardEnd({ plugin, busy, onOpen, onInstall }: PluginCardProps) {
  const { id, name, installed, enabled, community } = plugin;
  // Being installed wins over being unsupported: an installed, switched-off plugin reads
  // "Disabled" even if it is also unsupported. A plugin that is neither installed nor unsupported
  // gives a falsy value and goes on to the buttons.
  const state = installed ? (enabled ? 'Installed' : 'Disabled') : community?.unsupported && 'Not supported';
  if (state) return <span className="plugin-card-state">{state}</span>;
  // A community plugin isn't installed from the list. Its button leads to the detail page, where
  // the warning about unreviewed plugins stands, and it stays usable while something else is busy.
  if (community) {
    return (
      <IconButton name={`Open ${name} to install it`} onClick={() => onOpen(id)}>
        <Icon of={Download} />
      </IconButton>
    );
  }
  // Any change under way disables the button, but the spinner appears just on the card whose
  // plugin is being changed.
  return (
    <IconButton name={`Install ${name}`} disabled={busy !== ''} onClick={() => onInstall(plugin)}>
      {busy === 'self' ? <Spinner /> : <Icon of={Download} />}
    </IconButton>
  );
}
