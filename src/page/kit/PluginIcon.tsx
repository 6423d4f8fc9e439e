/*
 * Shows a plugin's picture in a rounded square, or a plug when the URL is missing, isn't an image
 * data URL or has failed to load.
 */
import { useState } from 'react';
import { Plug } from 'lucide-react';
import './PluginIcon.css';

interface PluginIconProps {
  url: string | undefined;
  /** In pixels. */
  size: number;
}

export function PluginIcon({ url, size }: PluginIconProps) {
  // Holds the URL that failed rather than a flag, so a changed `url` is tried without a reset.
  const [brokenUrl, setBrokenUrl] = useState('');
  // Anything but the picture itself would tell its server who looks at the plugin.
  const hasImage = url?.startsWith('data:image/') && url !== brokenUrl;
  // Corners and plug scale with `size`: 50 gives a radius of 12 and a plug of 23.
  return (
    <span
      className="plugin-icon"
      data-image={hasImage || undefined}
      style={{ width: size, height: size, borderRadius: Math.round(size * 0.24) }}
      aria-hidden
    >
      {hasImage ? (
        <img src={url} alt="" decoding="async" draggable={false} onError={() => setBrokenUrl(url!)} />
      ) : (
        <Plug size={Math.round(size * 0.46)} strokeWidth={1.75} />
      )}
    </span>
  );
}
