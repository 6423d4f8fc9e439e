/*
 * Draws a plugin's picture from an embedded data URL, or a plug symbol when there is none or it
 * can't be displayed.
 */
import { useState } from 'react';
import { Plug } from 'lucide-react';
import type { PluginListingRow } from '../../protocol/plugins.ts';
import './PluginIcon.css';

interface PluginIconProps {
  plugin: Pick<PluginListingRow, 'iconUrl' | 'community'>;
  /** In pixels. */
  size: number;
}

/**
 * Corners and symbol scale with the size: at 40 pixels the radius is 9.6 rounded to 10, and the
 * plug 18.4 rounded to 18.
 */
export function PluginIcon({ plugin: { iconUrl, community }, size }: PluginIconProps) {
  // Keeps the address that failed rather than a flag, so a different picture passed in later gets
  // its own try.
  const [brokenUrl, setBrokenUrl] = useState('');
  // Anything but the picture itself would tell its server who looks at the plugin.
  const hasImage = iconUrl?.startsWith('data:image/') && iconUrl !== brokenUrl;
  return (
    <span
      className="plugin-icon"
      data-image={hasImage || undefined}
      data-community={community !== undefined || undefined}
      style={{ width: size, height: size, borderRadius: Math.round(size * 0.24) }}
      aria-hidden
    >
      {hasImage ? (
        <img src={iconUrl} alt="" decoding="async" draggable={false} onError={() => setBrokenUrl(iconUrl!)} />
      ) : (
        <Plug size={Math.round(size * 0.46)} strokeWidth={1.75} />
      )}
    </span>
  );
}
