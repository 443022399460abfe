import { tx } from '@lumivane/core/i18n';
import type { CSSProperties } from 'react';
import {
  currentVariant,
  type Swatch,
  setTheme,
  setThemeVariant,
  THEMES,
  type Theme,
  themeChoice,
  variantChoices,
} from '../../kit/appearance/index.ts';
import { Row, Section, Segments } from '../../kit/controls/index.ts';
import { GlassClaritySlider } from '../../kit/glass/index.ts';
import { AppearanceRow } from './AppearanceRow.tsx';
import { Tile } from './Tile.tsx';

export function UiThemeSection() {
  const chosen = themeChoice.use();
  const variants = variantChoices.use();
  const theme = THEMES.find(({ id }) => id === chosen);
  const swatchOf = ({ id, variants: all, swatch }: Theme) =>
    (all.find((variant) => variant.id === variants[id]) ?? all[0])?.swatch ?? swatch;
  return (
    <Section title={tx('界面')}>
      <div className="look-tiles">
        {THEMES.map((each) => (
          <Tile
            key={each.id}
            name={each.name}
            desc={each.desc}
            chosen={each.id === chosen}
            onClick={() => setTheme(each.id)}
          >
            <Miniature {...swatchOf(each)} />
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
      {chosen === 'standard' && <AppearanceRow />}
      <GlassClaritySlider />
    </Section>
  );
}

/** A side bar, a top bar and two cards in the theme's colours. */
function Miniature({ ground, ink, accent }: Swatch) {
  return (
    <span className="look-mini" style={{ '--ground': ground, '--ink': ink, '--mark': accent } as CSSProperties}>
      <i />
      <b />
      <u />
      <s />
    </span>
  );
}
