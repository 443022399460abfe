/*
 * Lets the user choose the interface theme from tiles, each a miniature in that theme's colours
 * with its badge. Below the tiles come the controls that depend on the choice: variants where the
 * theme has them, the region for `party`, and light or dark for `standard`. The choices live in
 * the appearance kit; this section reads them through `use` and changes them through the kit's
 * setters.
 */
import { tx } from '@lumivane/core/i18n';
import type { CSSProperties, ReactNode } from 'react';
import {
  currentVariant,
  PARTY_REGIONS,
  type PartyRegion,
  regionChoice,
  type Swatch,
  setPartyRegion,
  setTheme,
  setThemeVariant,
  THEMES,
  type Theme,
  themeBadgeShape,
  themeChoice,
  variantChoices,
} from '../../kit/appearance/index.ts';
import { Row, Section, Segments } from '../../kit/controls/index.ts';
import { GlassClaritySlider } from '../../kit/glass/index.ts';
import { AppearanceRow } from './AppearanceRow.tsx';
import { ThemeBadge } from './ThemeBadge.tsx';
import { Tile } from './Tile.tsx';

/**
 * Functions rather than texts, so that tx runs when the section renders and not when the module
 * loads.
 */
const REGION_NAMES: Record<PartyRegion, () => string> = { north: () => tx('北方'), south: () => tx('南方') };

export function UiThemeSection() {
  const chosen = themeChoice.use();
  // currentVariant() below is a plain call, so it is subscriptions like this one that render the
  // section again.
  const variants = variantChoices.use();
  const region = regionChoice.use();
  const theme = THEMES.find(({ id }) => id === chosen);
  // Takes the swatch of the theme's stored variant, else of its first, else the theme's own. With
  // variants a and b, a stored b gives b's swatch and an unknown id gives a's; a theme without
  // variants uses its own.
  const swatchOf = ({ id, variants: all, swatch }: Theme) =>
    (all.find((variant) => variant.id === variants[id]) ?? all[0])?.swatch ?? swatch;
  return (
    <Section title={tx('界面')}>
      <div className="look-tiles" data-look-area>
        {THEMES.map((each) => (
          <Tile
            key={each.id}
            name={each.name}
            desc={each.desc}
            chosen={each.id === chosen}
            onClick={() => setTheme(each.id)}
          >
            <Miniature {...swatchOf(each)}>
              <ThemeBadge shape={themeBadgeShape(each.id, variants[each.id] ?? each.variants[0]?.id ?? '')} />
            </Miniature>
          </Tile>
        ))}
      </div>
      {theme && theme.variants.length > 0 && (
        <Row label={tx('版本')}>
          <Segments
            label={tx('版本')}
            value={currentVariant()?.id ?? ''}
            options={theme.variants.map(({ id, name, desc }) => ({ value: id, label: name, title: desc }))}
            onChange={setThemeVariant}
          />
        </Row>
      )}
      {chosen === 'party' && (
        <Row label={tx('地区')}>
          <Segments
            label={tx('地区')}
            value={region}
            options={PARTY_REGIONS.map((id) => ({ value: id, label: REGION_NAMES[id]() }))}
            onChange={setPartyRegion}
          />
        </Row>
      )}
      {chosen === 'standard' && <AppearanceRow />}
      <GlassClaritySlider />
    </Section>
  );
}

/** A side bar, a top bar and two cards in the theme's colours. */
function Miniature({ ground, ink, accent, children }: Swatch & { children: ReactNode }) {
  // The colours are handed to the style sheet as custom properties, which CSSProperties does not
  // list, hence the cast.
  return (
    <span className="look-mini" style={{ '--ground': ground, '--ink': ink, '--mark': accent } as CSSProperties}>
      <i />
      <b />
      <u />
      <s />
      {children}
    </span>
  );
}
