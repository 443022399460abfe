/*
 * Describes the roll as plain objects: one function gives an entry for each note at least partly
 * on screen, the other joins the store's state with counts and flags taken from the scene.
 */
import { usePianoRoll } from '../state/index.ts';
import { noteLabel, rapMarksOf } from './labels.ts';
import type { RollScene } from './scene.ts';
import type { RollViewport } from './viewport.ts';

/** The notes on screen, with all that is drawn of them. */
export function drawnNotes(scene: RollScene, viewport: RollViewport, selection: readonly string[]) {
  const { cols, view, rows, live, lifted, isVocal, issuesOf } = scene;
  // Counts only while the scene has no `live` mask; with one, the mask alone decides what is
  // selected.
  const selected = new Set(selection);
  return cols.id.flatMap((id, i) => {
    const rect = viewport.noteRect(id);
    // The same edges as in `layoutNoteRects`: a note whose right side is at x = 0 still counts,
    // one whose bottom is at y = 0 does not.
    const isSeen = rect && rect.x + rect.w >= 0 && rect.x < view.width && rect.y + rect.h > 0 && rect.y < rows.height;
    if (!isSeen) return [];
    const { text, ext, hyphen, lang, wavy, breath } = noteLabel({ ...scene, keyH: rows.keyH }, i, rect.w);
    return [
      {
        id,
        rect,
        tick: cols.tick[i],
        dur: cols.dur[i],
        pitch: cols.pitch[i],
        vel: cols.vel[i],
        tied: (cols.flags[i] & 4) !== 0,
        selected: live ? live[i] === 1 : selected.has(id),
        lifted: lifted?.[i] === 1,
        badge: issuesOf(id) !== undefined,
        ...(isVocal && { text, ext, hyphen, lang, wavy, breath, rap: rapMarksOf(cols, i) }),
      },
    ];
  });
}

export function sceneState(scene: RollScene) {
  const { cols, gesture, dragged, bounce, flashes, keyW, stats, pal, preview } = scene;
  // Leaves `tip` and `lyric` out of the copied state.
  const { tip: _tip, lyric: _lyric, ...store } = usePianoRoll.getState();
  return {
    ...store,
    keyW,
    notes: cols.n,
    rapNotes: cols.rapN,
    preview: gesture,
    lifted: dragged.length,
    bounce: bounce !== null,
    flashes: flashes.length,
    lyricPreview: [...preview],
    stats,
    palette: pal.gen,
  };
}
