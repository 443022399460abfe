/*
 * Shows a tile for each palette with a sample of every named colour, and applies a palette when
 * its tile is clicked. Where a palette gives no value for a colour, the sample falls back to the
 * CSS variable of the standard one, such as `--standard-` followed by the name.
 */
import { tx } from '@lumivane/core/i18n';
import { Palette as PaletteIcon } from 'lucide-react';
import { applyPalette, COLOR_NAMES, PALETTES, paletteChoice } from '../../kit/appearance/index.ts';
import { Section } from '../../kit/controls/index.ts';
import { Tile } from './Tile.tsx';

/** What the named colours of cards look like. */
export function PaletteSection() {
  // The mark on a tile follows this stored choice, not the click itself.
  const chosen = paletteChoice.use();
  return (
    <Section
      title={
        <>
          <PaletteIcon size={14} aria-hidden />
          {tx('配色')}
        </>
      }
    >
      <div className="look-tiles">
        {PALETTES.map(({ id, name, desc, colors }) => (
          <Tile key={id} name={name} desc={desc} chosen={id === chosen} onClick={() => applyPalette(id)}>
            <span className="look-colors">
              {COLOR_NAMES.map((color) => (
                <i key={color} style={{ background: colors?.[color] ?? `var(--standard-${color})` }} />
              ))}
            </span>
          </Tile>
        ))}
      </div>
    </Section>
  );
}
