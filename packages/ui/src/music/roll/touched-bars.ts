/*
 * Finds the span of bars that a batch of row patches touches on one track, judged by notes and
 * clips alone.
 */
import type { NoteRow, RowPatch } from '@lumivane/core/music';
import type { ProjectMirror } from '@lumivane/tessik-client/mirror';

/** The first and last bar of a track in which an edit has changed something. */
export function touchedBars(
  patches: readonly RowPatch[],
  mirror: ProjectMirror,
  trackId: string,
): [first: number, last: number] | null {
  const bars: number[] = [];
  for (const patch of patches) {
    if (patch.table === 'notes') {
      // An inserted note is read from its patch; for other operations the mirror supplies the row.
      const inserted = patch.op === 'insert' ? (patch.row as unknown as NoteRow) : undefined;
      const note = inserted ?? mirror.getRow('notes', patch.id);
      if (note && mirror.getRow('clips', note.clipId)?.trackId === trackId) bars.push(note.bar);
    } else if (patch.table === 'clips') {
      const clip = mirror.getRow('clips', patch.id);
      // A clip counts with its whole length, and a note with its own bar.
      if (clip?.trackId === trackId) bars.push(clip.startBar, clip.endBar);
    }
  }
  return bars.length > 0 ? [Math.min(...bars), Math.max(...bars)] : null;
}
