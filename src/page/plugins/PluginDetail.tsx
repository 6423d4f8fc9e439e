/*
 * Shows one opened plugin in full: a header with its actions, alerts, a main column and the facts
 * beside it. The data comes down from OpenPlugin, while actions go to the store, whose new state
 * is expected back through the props. HeroActions offers installing or managing depending on
 * whether the plugin is installed, and MainColumn shows what it contains and what stands in its
 * way. Both read the same blocked and isReviewing, so the button and the explanation agree.
 */
import { type ReactNode } from 'react';
import { ChevronLeft, Ellipsis } from 'lucide-react';
import type { PluginListingRow } from '../../protocol/settings/plugins.ts';
import { Button, IconButton } from '../kit/controls/Button.tsx';
import { Icon } from '../kit/controls/Icon.tsx';
import { MenuItem, MenuSeparator, PopupMenu } from '../kit/overlays/PopupMenu.tsx';
import { Spinner } from '../kit/controls/Spinner.tsx';
import { useFocusAfterAction } from '../keyboard/useFocusAfterAction.ts';
import { useContextMenu } from '../kit/overlays/useContextMenu.ts';
import { Badge } from '../kit/controls/Badge.tsx';
import { PluginAlert } from './PluginAlert.tsx';
import { PluginFacts } from './PluginFacts.tsx';
import { PluginIcon } from '../kit/controls/PluginIcon.tsx';
import { PluginServerCard } from './PluginServerCard.tsx';
import { pluginServerNames } from './pluginTexts.ts';
import type { OpenPlugin, PluginsPageStore } from './PluginsPageStore.ts';
import './PluginDetail.css';

interface PluginDetailProps {
  store: PluginsPageStore;
  open: OpenPlugin;
  /**
   * Compared with the plugin's id to tell a change of this plugin from other work. An empty string
   * means that nothing is running; any other value locks the actions here too.
   */
  busy: string;
  error: string;
}

/**
 * The two alerts are independent and can stand together: error has no button, while failed offers
 * to review the plugin again. store.close is passed on as a bare function, so it has to work
 * without its receiver.
 */
export function PluginDetail({ store, open, busy, error }: PluginDetailProps) {
  const { plugin, failed } = open;
  const { id, name, publisher, description, community } = plugin;
  // Both a change and a review can disable or remove the button that had the focus, so the hook is
  // told of either.
  const heroRef = useFocusAfterAction(busy === id || open.isReviewing);
  return (
    <>
      <button type="button" className="plugin-back" onClick={store.close}>
        <Icon of={ChevronLeft} />
        Plugins
      </button>
      <header ref={heroRef} className="plugin-hero">
        <PluginIcon url={plugin.iconUrl} size={56} />
        <div>
          <h2>
            <bdi>{name}</bdi>
            {community && <Badge>Community</Badge>}
          </h2>
          <p>
            By <bdi>{publisher}</bdi>
            {!community && ` · ${description}`}
          </p>
        </div>
        <HeroActions store={store} open={open} busy={busy} />
      </header>
      {error && <PluginAlert>{error}</PluginAlert>}
      {failed && <PluginAlert onTryAgain={() => store.reviewAgain(id)}>{failed}</PluginAlert>}
      <div className="plugin-detail">
        <div className="plugin-detail-main">
          <MainColumn {...open} />
        </div>
        <PluginFacts plugin={plugin} />
      </div>
    </>
  );
}

/**
 * The actions at the right of the header. An uninstalled plugin gets a single Install button, an
 * installed one a menu, with Enable also standing outside it while the plugin is disabled.
 */
function HeroActions({ store, open, busy }: Omit<PluginDetailProps, 'error'>) {
  const { plugin, isReviewing, blocked, failed } = open;
  const menu = useContextMenu();
  // Tells "this one is changing" from "something is busy": the first shows progress, the second
  // merely disables.
  const isChanging = busy === plugin.id;
  // Blocked or failed plugins get no button at all; the reason stands in the main column or in the
  // alert. While this plugin is being installed the button shows "Installing…" and isn't marked
  // disabled. It is disabled when something else is busy or the review still runs, so that nobody
  // installs before its result is there.
  if (!plugin.installed) {
    return (
      !blocked &&
      !failed && (
        <Button
          primary
          className="plugin-install"
          pending={isChanging && 'Installing…'}
          disabled={!isChanging && (busy !== '' || isReviewing)}
          onClick={() => store.install(plugin)}
        >
          Install
        </Button>
      )
    );
  }
  // The menu closes before the change starts, because its entries belong to the old state: after
  // disabling, for instance, "Disable" becomes "Enable". The result isn't awaited here; progress
  // shows through busy.
  const change = (action: 'enable' | 'disable' | 'remove') => {
    menu.close();
    void store.change(plugin, action);
  };
  return (
    <div className="plugin-hero-actions">
      {!plugin.enabled && (
        <Button disabled={busy !== ''} onClick={() => change('enable')}>
          Enable
        </Button>
      )}
      <IconButton
        name="More actions"
        aria-haspopup="menu"
        aria-expanded={menu.state !== null}
        disabled={busy !== ''}
        onClick={event => menu.open(event, undefined, 'element')}
      >
        {isChanging ? <Spinner /> : <Icon of={Ellipsis} />}
      </IconButton>
      {menu.state && (
        <PopupMenu {...menu.state} label={`${plugin.name} actions`} width={200} onDismiss={menu.close}>
          {plugin.enabled ? (
            <MenuItem label="Disable" onClick={() => change('disable')} />
          ) : (
            <MenuItem label="Enable" onClick={() => change('enable')} />
          )}
          <MenuSeparator />
          <MenuItem danger label="Uninstall" onClick={() => change('remove')} />
        </PopupMenu>
      )}
    </div>
  );
}

/**
 * A blocked plugin shows its reason in place of the community warning, and that warning goes once
 * the plugin is installed. An empty longDescription falls back to the short one. The key of a
 * server card includes installed and enabled: enabling turns "id server true false" into "id
 * server true true", so React mounts a new card and drops the state of the old one.
 */
function MainColumn({ plugin, isReviewing, blocked }: OpenPlugin) {
  const { id, installed, enabled, community, longDescription, description, skillDetails } = plugin;
  // Taken from the shared helper, as in PluginFacts, so that both columns speak of the same
  // servers.
  const servers = pluginServerNames(plugin);
  return (
    <>
      {blocked ? (
        <p className="plugin-note" role="status">
          <strong>Can’t be installed.</strong> {blocked}
        </p>
      ) : (
        community &&
        !installed && (
          <p className="plugin-note">
            <strong>Orvanteel hasn’t reviewed this plugin.</strong> Once installed, it can guide the agent in
            all your chats. Only install plugins you trust.
          </p>
        )
      )}
      <p className="plugin-about">{longDescription || description}</p>
      {isReviewing && (
        <p className="plugin-reviewing" role="status">
          <Spinner />
          Reading what’s in this plugin…
        </p>
      )}
      {community?.leftOut && community.leftOut.length > 0 && (
        <DetailSection title="Won’t work in Orvanteel yet">
          <ul className="plugin-left-out">
            {community.leftOut.map((text, index) => (
              <li key={index}>{text}</li>
            ))}
          </ul>
        </DetailSection>
      )}
      {servers.length > 0 && (
        <DetailSection title="Connectors" count={servers.length}>
          {servers.map(server => (
            // What it shows of the connection holds for this state of the plugin only.
            <PluginServerCard key={`${id} ${server} ${installed} ${enabled}`} plugin={plugin} name={server} />
          ))}
        </DetailSection>
      )}
      {skillDetails.length > 0 && (
        <DetailSection title="Skills" count={skillDetails.length}>
          <Skills skills={skillDetails} />
        </DetailSection>
      )}
    </>
  );
}

/**
 * Without a count the heading is the title alone. A count of 0 would be shown, as the check is for
 * undefined; the callers here leave out the whole section when its list is empty. The explicit
 * space keeps title and number apart in the text, as in "Skills 3".
 */
function DetailSection({ title, count, children }: { title: string; count?: number; children: ReactNode }) {
  return (
    <section className="plugin-detail-section">
      <h3>
        {title}
        {count !== undefined && (
          <>
            {' '}
            <span>{count}</span>
          </>
        )}
      </h3>
      {children}
    </section>
  );
}

/**
 * The position serves as key, so two skills of the same name don't collide. That works because the
 * entries hold no state that could end up at the wrong one.
 */
function Skills({ skills }: { skills: PluginListingRow['skillDetails'] }) {
  return (
    <ul className="plugin-skills">
      {skills.map(({ name, description }, index) => (
        <li key={index}>
          <strong>{name}</strong>
          {description && <p>{description}</p>}
        </li>
      ))}
    </ul>
  );
}
