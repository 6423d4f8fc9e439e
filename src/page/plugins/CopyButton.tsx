/*
 * An icon button that copies its value through useCopy and, once the copy has succeeded, shows a
 * check mark and "Copied" for 1200 milliseconds.
 */
import { Check, Copy } from 'lucide-react';
import { IconButton } from '../kit/controls/Button.tsx';
import { Icon } from '../kit/controls/Icon.tsx';
import { useCopy } from '../kit/text/useCopy.ts';

export function CopyButton({ value, label }: { value: string; label: string }) {
  const { copied, copy } = useCopy(1200);
  return (
    <IconButton name={label} tooltip={copied ? 'Copied' : label} onClick={() => void copy(value)}>
      <Icon of={copied ? Check : Copy} size={14} />
    </IconButton>
  );
}
