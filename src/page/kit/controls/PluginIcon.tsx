import { Plug } from 'lucide-react';
import { ForeignPicture } from './ForeignPicture.tsx';
import './PluginIcon.css';

interface PluginIconProps {
  url: string | undefined;
  /** In pixels. */
  size: number;
}

export function PluginIcon({ url, size }: PluginIconProps) {
  const plug = <Plug size={Math.round(size * 0.46)} strokeWidth={1.75} />;
  // Anything but the picture itself would tell its server who looks at the plugin.
  const hasImage = url?.startsWith('data:image/');
  return (
    <span
      className="plugin-icon"
      style={{ width: size, height: size, borderRadius: Math.round(size * 0.24) }}
      aria-hidden
    >
      {hasImage ? (
        <ForeignPicture src={url!} alt="" decoding="async" draggable={false} instead={plug} />
      ) : (
        plug
      )}
    </span>
  );
}
