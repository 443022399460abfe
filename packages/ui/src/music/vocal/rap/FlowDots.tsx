/*
 * Looks up each slot's hit in a map, so hits may come in any order and empty slots still get their
 * dot.
 */
import type { FlowPattern } from '@lumivane/core/music';

/** The first bar of a pattern as a row of dots. */
export function FlowDots({ pattern }: { pattern: Pick<FlowPattern, 'slotsPerBar' | 'slots'> }) {
  const { slotsPerBar, slots } = pattern;
  const hits = new Map((slots[0] ?? []).map((hit) => [hit.slot, hit]));
  return (
    <span className="mu-rap-dots" aria-hidden style={{ gridTemplateColumns: `repeat(${slotsPerBar}, 1fr)` }}>
      {Array.from({ length: slotsPerBar }, (_, slot) => {
        const hit = hits.get(slot);
        // 0 marks an empty slot; stress 0, 1 and 2 give 1, 2 and 3, and higher stress stays at 3.
        return <i key={slot} data-s={hit ? Math.min(2, hit.stress) + 1 : 0} data-roll={hit?.roll ? '' : undefined} />;
      })}
    </span>
  );
}
