/*
 * Lets the user set the clarity of the glass, with sample pills above the slider to judge it by.
 */
import { tx } from '@lumivane/core/i18n';
import { Bookmark, ChevronLeft, Search, Share } from 'lucide-react';
import { RangeSlider } from '../../controls/index.ts';
import { clarity } from './level.ts';

export function GlassClaritySlider() {
  // The preference is a fraction, the slider counts whole percents: 0.3 shows as 30, and 45 is
  // stored as 0.45. Without the rounding, 0.29 would give 28.999999999999996.
  const value = Math.round(clarity.use() * 100);
  return (
    <div className="lg-clarity">
      <div className="lg-proof" aria-hidden>
        <span className="lg-pill">
          <ChevronLeft size={16} />
        </span>
        <span className="lg-pill">
          <Search size={16} />
          <Bookmark size={16} />
          <Share size={16} />
        </span>
      </div>
      <div className="lg-clarity-row">
        {tx('更通透')}
        <span className="mac-slider">
          <RangeSlider
            aria-label={tx('清透度')}
            min={0}
            max={100}
            value={value}
            onChange={(to) => clarity.set(to / 100)}
          />
        </span>
        {tx('更有色')}
      </div>
    </div>
  );
}
