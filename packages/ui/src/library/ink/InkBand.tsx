/*
 * Shows the paper of a handwriting band with a layer for strokes on it, and a button for changing
 * the paper where the user may operate. Edits are passed up through `onChange` as functions of the
 * current band, so a change doesn't overwrite what happened to the band since it was drawn here.
 */
import { tx } from '@lumivane/core/i18n';
import type { Band } from '@lumivane/core/ink';
import { Palette } from 'lucide-react';
import { useState } from 'react';
import { useMayDo } from '../../frame/app/index.ts';
import { IconButton, MenuLayer } from '../../kit/controls/index.ts';
import { NO_INK } from './layer/content.ts';
import { InkLayer } from './layer/InkLayer.tsx';
import { PaperControls } from './paper/PaperControls.tsx';
import { type Paper, paperStyle } from './paper/paper.ts';

/** What a new band for handwriting starts with. */
export const INK_BAND_DEFAULTS = { bg: 'lines', paper: '#ffffff' };

interface InkBandProps {
  set: string;
  band: Band;
  /** Of the page, in pixels. */
  width: number;
  /** Makes a change in the band as it is by then. */
  onChange: (change: (band: Band) => Band, label: string) => void;
}

/**
 * Goes by which key the change has, the pattern first: `{ gap }` is named as spacing, and whatever
 * has neither `bg` nor `gap` as a change of colour.
 */
const labelOf = (change: Paper): string =>
  'bg' in change ? tx('换留白底纹') : 'gap' in change ? tx('调整留白底纹间距') : tx('换留白纸色');

/** The inside of a band for handwriting: its paper and its strokes. It fills its positioned parent. */
export function InkBand({ set, band, width, onChange }: InkBandProps) {
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  // Paper settings still being tried out. They are laid over the band's own for display only; the
  // band changes through `onChange`.
  const [live, setLive] = useState<Paper | null>(null);
  const mayWrite = useMayDo('operate');
  // Of an edit in the layer only the strokes are taken over. The layer's labels for writing and
  // erasing are swapped for ones that name the band, and other labels pass unchanged.
  return (
    <div className="ink-band" style={paperStyle({ ...band, ...live }, width)}>
      <InkLayer
        set={set}
        ink={band.ink ?? NO_INK}
        width={width}
        noText
        onEdit={(change, label) =>
          onChange(
            (now) => ({ ...now, ink: change({ ink: now.ink ?? [] }).ink }),
            label === tx('手写') ? tx('留白手写') : label === tx('擦除手写') ? tx('擦除留白手写') : label,
          )
        }
      />
      {mayWrite && (
        <IconButton
          className="ink-band-paper"
          label={tx('换纸')}
          onClick={({ currentTarget }) => {
            // Measured once at the click, which places the menu 4 pixels below the button.
            const { left, bottom } = currentTarget.getBoundingClientRect();
            setMenu({ x: left, y: bottom + 4 });
          }}
        >
          <Palette size={15} aria-hidden />
        </IconButton>
      )}
      {menu && (
        <MenuLayer {...menu} role="dialog" label={tx('换纸')} onClose={() => setMenu(null)}>
          <PaperControls
            value={band}
            onLive={setLive}
            onChange={(change) => onChange((now) => ({ ...now, ...change }), labelOf(change))}
          />
        </MenuLayer>
      )}
    </div>
  );
}
