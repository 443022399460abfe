/*
 * Draws a tier's shield as an SVG with an icon laid over it, coloured by the --tier variable of
 * the stylesheet. It is decoration for screen readers to skip, so the tier's name must stand
 * beside it in text.
 */
import { Award, CircleHelp, Crown, Gem, Medal, Star, Trophy } from 'lucide-react';
import { useId } from 'react';

/**
 * The position is the tier's index, from 0 for Medal to 5 for Crown, so the order matters.
 */
const ICONS = [Medal, Award, Star, Trophy, Gem, Crown];

/** The shield of a tier; below 0 the user is still being placed. */
export function RankEmblem({ index, size = 92 }: { index: number; size?: number }) {
  // A url(#id) is looked up in the whole document, so two emblems on one page need different ids.
  const gradient = useId();
  // An index of -1, or one past the list, finds nothing and gets the question mark.
  const Icon = ICONS[index] ?? CircleHelp;
  // While placing, data-tier stays at 0 and the class tells the difference. The factor 1.12
  // matches the 100 by 112 view box, so the shield isn't squeezed.
  return (
    <span className={index < 0 ? 'rank-emblem placing' : 'rank-emblem'} data-tier={Math.max(0, index)} aria-hidden>
      <svg width={size} height={size * 1.12} viewBox="0 0 100 112" aria-hidden>
        <linearGradient id={gradient} x1="0" y1="0" x2="0.4" y2="1">
          <stop offset="0" style={{ stopColor: 'color-mix(in srgb, var(--tier) 55%, white)' }} />
          <stop offset="1" style={{ stopColor: 'var(--tier)' }} />
        </linearGradient>
        <path d="M50 3 92 18V54C92 81 74 99 50 109 26 99 8 81 8 54V18Z" fill={`url(#${gradient})`} />
        <path
          d="M50 12 84 24V54C84 76 70 91 50 100 30 91 16 76 16 54V24Z"
          fill="none"
          stroke="white"
          strokeOpacity={0.45}
          strokeWidth={2}
        />
      </svg>
      <Icon size={size * 0.36} />
    </span>
  );
}
