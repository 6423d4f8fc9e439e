/*
 * Shows the picture for a file name, or a generic file icon when the name is empty or its picture
 * fails to load.
 */
import { useState } from 'react';
import { File } from 'lucide-react';
import { Icon } from './Icon.tsx';
import { fileIconUrl } from './fileIcon.ts';

/** The picture for this kind of file. */
export function FileTypeIcon({ name }: { name: string }) {
  // The name that failed, not a flag: another name gets its own try.
  const [missing, setMissing] = useState('');
  if (!name || missing === name) return <Icon of={File} />;
  return <img src={fileIconUrl(name)} alt="" width={16} height={16} onError={() => setMissing(name)} />;
}
