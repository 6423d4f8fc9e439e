import { useState } from 'react';
import { TooltipLayer } from '../../src/page/kit/overlays/TooltipLayer.tsx';
import { PluginsPage } from '../../src/page/plugins/PluginsPage.tsx';
import { parsePluginCommand } from '../../src/page/state/data/pluginCommands.ts';
import './Plugins.css';

/** The plugins page. After "plugins/" the address says how much there is, and after another stroke what stood behind
 *  "/plugins" in the composer. */
export function Plugins() {
  const [request] = useState(() => {
    const [, amount = 'usual', command] = location.hash.split('/');
    orvanteelHost.postMessage({ type: 'gallery:plugins', amount });
    return command === undefined ? null : parsePluginCommand(decodeURIComponent(command));
  });
  return (
    <main className="plugins-gallery">
      <PluginsPage request={request} />
      <TooltipLayer />
    </main>
  );
}
