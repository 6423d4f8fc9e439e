import { useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { Maximize, RotateCwSquare, Shrink } from 'lucide-react';
import { IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { PickerButton } from '../../kit/controls/PickerButton.tsx';
import { MenuRadioItem, PopupMenu } from '../../kit/overlays/PopupMenu.tsx';
import { useContextMenu } from '../../kit/overlays/useContextMenu.ts';
import type { Size } from '../../kit/overlays/placement.ts';
import { OWN_SIZE, SIZE_LIMITS, typedSize, VIEWPORT_PRESETS } from './viewport.ts';
import './ResponsiveControls.css';

interface Responsive {
  presetId: string;
  size: Size;
  /** Scaled down to what the panel has room for. */
  fits: boolean;
}

export const FIRST_RESPONSIVE: Responsive = { presetId: OWN_SIZE, size: VIEWPORT_PRESETS[0]!, fits: true };

interface ResponsiveControlsProps {
  responsive: Responsive;
  scale: number;
  onChange(change: (responsive: Responsive) => Responsive): void;
}

/** The size that the page is shown in. */
export function ResponsiveControls({ responsive, scale, onChange }: ResponsiveControlsProps) {
  const { presetId, size, fits } = responsive;
  const { label } = VIEWPORT_PRESETS.find(({ id }) => id === presetId)!;
  const menu = useContextMenu();
  const change = (changes: Partial<Responsive>) => onChange(before => ({ ...before, ...changes }));
  const field = (side: keyof Size) => (
    <SizeField
      side={side}
      value={size[side]}
      onType={() => change({ presetId: OWN_SIZE })}
      onChange={value =>
        onChange(before => ({ ...before, presetId: OWN_SIZE, size: { ...before.size, [side]: value } }))
      }
    />
  );
  return (
    <div className="browser-responsive">
      <PickerButton
        aria-label={`Responsive viewport: ${label}`}
        aria-expanded={menu.state !== null}
        onClick={event => menu.open(event, undefined, 'element')}
      >
        <span className="picker-label">{label}</span>
      </PickerButton>
      {menu.state && (
        <PopupMenu {...menu.state} label="Responsive viewport" width={180} onDismiss={menu.close}>
          {VIEWPORT_PRESETS.map(({ id, label, width, height }) => (
            <MenuRadioItem
              key={id}
              label={label}
              selected={id === presetId}
              onClick={() => {
                menu.close();
                change({ presetId: id, size: { width, height } });
              }}
            />
          ))}
        </PopupMenu>
      )}
      {field('width')}
      <span aria-hidden>×</span>
      {field('height')}
      <IconButton
        name="Rotate viewport"
        onClick={() => change({ presetId: OWN_SIZE, size: { width: size.height, height: size.width } })}
      >
        <Icon of={RotateCwSquare} />
      </IconButton>
      <IconButton
        name={fits ? 'Show actual size' : 'Fit viewport'}
        aria-pressed={fits}
        onClick={() => change({ fits: !fits })}
      >
        <Icon of={fits ? Shrink : Maximize} />
      </IconButton>
      {scale < 1 && <span className="browser-scale">{Math.round(scale * 100)}%</span>}
    </div>
  );
}

interface SizeFieldProps {
  side: keyof Size;
  value: number;
  onType(): void;
  onChange(value: number): void;
}

/** The page gets its new size once the user has typed all of it. */
function SizeField({ side, value, onType, onChange }: SizeFieldProps) {
  const [typed, setTyped] = useState<string | null>(null);
  const [least, most] = SIZE_LIMITS[side];
  /** Since the size was taken, nobody has clicked or typed here. */
  const isUntouched = useRef(true);
  const takeTyped = () => {
    const size = typed === null ? undefined : typedSize(typed, side);
    setTyped(null);
    if (size !== undefined) onChange(size);
    isUntouched.current = true;
  };
  return (
    <label
      onMouseDown={({ currentTarget: { control } }) => {
        // In selected text, the browser would set the caret only behind the click, and end what that selects.
        if (isUntouched.current && control === document.activeElement) getSelection()!.empty();
      }}
    >
      {side === 'width' ? 'W' : 'H'}
      <input
        type="number"
        min={least}
        max={most}
        value={typed ?? value}
        onChange={({ target }) => {
          setTyped(target.value);
          isUntouched.current = false;
          onType();
        }}
        // The first click takes all of it, to type another size over it.
        onClick={({ currentTarget }) => {
          if (isUntouched.current) currentTarget.select();
          isUntouched.current = false;
        }}
        // The keyboard stays: the other size is often typed next, and the page would take it for its own.
        onKeyDown={({ key, currentTarget }) => {
          if (key !== 'Enter') return;
          flushSync(takeTyped);
          currentTarget.select();
        }}
        onBlur={takeTyped}
      />
    </label>
  );
}
