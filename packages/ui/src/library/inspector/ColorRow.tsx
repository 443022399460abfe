import { tx } from '@lumivane/core/i18n';
import { CARD_COLORS } from '../../kit/appearance/index.ts';

interface ColorRowProps {
  color: string | undefined;
  onChange: (color: string | undefined) => void;
}

/** The colours that a card can have. Pressing its own one takes it away. */
export function ColorRow({ color, onChange }: ColorRowProps) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset can't be laid out as one row of buttons
    <div className="color-row" role="group" aria-label={tx('颜色')}>
      {CARD_COLORS.map(({ name, label, swatch }) => (
        <button
          key={name}
          type="button"
          title={label()}
          aria-label={label()}
          aria-pressed={name === color}
          style={{ background: swatch }}
          onClick={() => onChange(name === color ? undefined : name)}
        />
      ))}
    </div>
  );
}
