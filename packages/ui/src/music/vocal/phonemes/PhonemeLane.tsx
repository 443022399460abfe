/*
 * Draws a lane of buttons for the notes in view, with each note's phonemes placed by time inside
 * its button. PhonemeLane decides whether to show it, Phonemes takes the times from the roll's
 * columns and the phonemes from the mirror, and layoutPhonemes spreads them over the note. A click
 * puts the note's id in phonEdit, which swaps its button for a PhonemeInput; that clears the id
 * again when it ends.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useShallow } from 'zustand/react/shallow';
import { useField, useTrackRevision } from '../../mirror/index.ts';
import { rollController } from '../../roll/current.ts';
import { rollTimeline, usePianoRoll, useRecording, useVocalEditor } from '../../state/index.ts';
import { PHONEME_LANE } from './choice.ts';
import { layoutPhonemes } from './layout.ts';
import { PhonemeInput } from './PhonemeInput.tsx';

function Phonemes({ project, trackId }: { project: ProjectClient; trackId: string }) {
  useTrackRevision(project.mirror, trackId);
  const { pxPerTick, originTick, width } = usePianoRoll(useShallow(rollTimeline));
  const edited = useVocalEditor((editor) => editor.phonEdit);
  const roll = rollController();
  // The roll may be absent or show another track, and its columns would then belong to other
  // notes.
  if (roll?.trackId !== trackId) return null;
  // Parallel columns: the same index in each belongs to one note, which is why shown carries at
  // along after the filtering.
  const { id, tick, dur, lyric } = roll.cols;
  const last = originTick + width / pxPerTick;
  const canEdit = roll.canEdit();
  const shown = id.flatMap((noteId, at) => {
    const row = project.mirror.getRow('notes', noteId);
    // Skips notes outside the view. With originTick 960, 0.5 pixels per tick and width 400, last
    // is 960 + 800 = 1760; a note that ends at 960 or starts at 1760 is left out.
    if (!row || tick[at] + dur[at] <= originTick || tick[at] >= last) return [];
    return { noteId, at, phonemes: row.phonemes ?? [], offsets: row.phonemeOffsets };
  });
  return (
    <section className="mu-phon" aria-label={tx('音素')}>
      {shown.map(({ noteId, at, phonemes, offsets }) => {
        const x = (tick[at] - originTick) * pxPerTick;
        const wide = dur[at] * pxPerTick;
        if (noteId === edited)
          return <PhonemeInput key={noteId} noteId={noteId} phonemes={phonemes} x={x} width={wide} />;
        const word = lyric[at]?.text ?? '';
        return (
          <button
            key={noteId}
            type="button"
            className="mu-phon-note"
            style={{ left: x, width: wide }}
            title={phonemes.join(' ') || tx('没有写音素：按歌词来唱')}
            aria-label={`${word} ${phonemes.join(' ')}`.trim() || tx('音素')}
            disabled={!canEdit}
            onClick={() => useVocalEditor.setState({ phonEdit: noteId })}
          >
            {phonemes.length === 0 && <em>{word}</em>}
            {layoutPhonemes(0, dur[at], phonemes, offsets).map(({ ph, t0, t1, auto }, place) => (
              <span
                key={place}
                data-auto={auto ? '' : undefined}
                style={{ left: t0 * pxPerTick, width: (t1 - t0) * pxPerTick }}
              >
                {ph}
              </span>
            ))}
          </button>
        );
      })}
    </section>
  );
}

/** Below the notes of a voice: what is sung within each of them. */
export function PhonemeLane(props: { project: ProjectClient; trackId: string }) {
  const isChosen = useRecording((recording) => recording.lane === PHONEME_LANE);
  const kind = useField(props.project.mirror, 'tracks', props.trackId, 'kind');
  return isChosen && kind === 'vocal' ? <Phonemes {...props} /> : null;
}
