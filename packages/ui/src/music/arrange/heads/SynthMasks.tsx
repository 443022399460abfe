/*
 * Lays a mask over each row whose track has a singer change in its synth phase. It joins two
 * stores, the pending changes by track id and the row layout, and draws nothing when they share no
 * such track.
 */
import { useVoicebankList } from '../../singers/index.ts';
import { rowTop, useRowLayout } from '../../state/index.ts';

/** Veils the lanes of tracks that still sound as their former singer sang them. */
export function SynthMasks() {
  const pending = useVoicebankList((singers) => singers.pending);
  const layout = useRowLayout();
  // The index in the whole order is kept, since the row's top is found by it.
  const rows = layout.order.flatMap((id, row) => (pending[id]?.phase === 'synth' ? [{ id, row }] : []));
  if (rows.length === 0) return null;
  return (
    <div className="mu-synth-masks" aria-hidden>
      <div className="mu-synth-masks-in">
        {rows.map(({ id, row }) => (
          <div
            key={id}
            className="mu-synth-mask"
            data-track={id}
            style={{ top: rowTop(layout, row), height: layout.rowH }}
          />
        ))}
      </div>
    </div>
  );
}
