import { PALETTE_PROBES } from './palette.ts';

/** The hidden elements that a palette source reads its colours from. */
export const PaletteProbes = () => (
  <div className="mu-probes" aria-hidden>
    {PALETTE_PROBES.map((name) => (
      <i key={name} className={name} />
    ))}
  </div>
);
