/*
 * Shows and changes the settings of the notes selected in the vocal editor. The values shown are
 * those of one note, the first selected one with a known centre, while changes go out through the
 * methods of `view`. Without such a note the controls are disabled.
 */
import { percentText, tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { DialogNumberField, DialogSelectField } from '../dialogs/index.ts';
import { type BlobView, useVocalEditor } from '../state/index.ts';
import { centsOfText, currentCenters, pitchText } from './blobs.ts';
import { fieldsOf, listOf, numberOf } from './reading.ts';
import { VcSlider } from './VcSlider.tsx';
import type { AudioPitchView } from './view.ts';

/** How long a note takes to reach its new pitch, when nothing else is said. */
const USUAL_GLIDE_MS = 20;

/**
 * Holds typed text as a draft, so that half a pitch can stand in the field without moving a note.
 */
function PitchField({
  cents,
  disabled,
  onChange,
}: {
  cents?: number;
  disabled: boolean;
  onChange(cents: number): void;
}) {
  const shown = cents === undefined ? '' : pitchText(cents);
  const [text, setText] = useState(shown);
  // Runs when the shown pitch changes, not at each render, so an unrelated update leaves a draft
  // alone.
  useEffect(() => setText(shown), [shown]);
  // Called on blur; Enter merely blurs the field, so both ways commit through here once. Text that
  // gives no pitch is replaced by the last shown one, and an unchanged pitch is not sent.
  const commit = () => {
    const typed = centsOfText(text);
    if (typed === undefined) setText(shown);
    else if (typed !== cents) onChange(typed);
  };
  return (
    <label className="mu-dl-field">
      <span>{tx('中心音高')}</span>
      <input
        className="mu-mx-num mu-blob-pitch"
        aria-label={tx('中心音高')}
        value={text}
        disabled={disabled}
        onChange={({ target }) => setText(target.value)}
        onBlur={commit}
        onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
      />
    </label>
  );
}

/** What can be set of the selected notes, beside moving them. */
export function NoteSettings({ view, blobs, disabled }: { view: AudioPitchView; blobs: BlobView; disabled: boolean }) {
  const selected = useVocalEditor((editor) => editor.blobSel);
  // Ids are made strings before the lookup, because the selection is tested by string.
  const changes = listOf(fieldsOf(blobs.surgery).blobs).filter(({ id }) => selected.has(String(id)));
  // First in the order of `blobs.blobs`, not in the order of selecting.
  const first = blobs.blobs.find(({ id, center }) => selected.has(id) && center !== undefined);
  const ofFirst = changes.find(({ id }) => id === first?.id);
  // The glide and the way of shifting are offered only where there is a clip.
  const isRecorded = blobs.clipId !== null;
  // Stays unrounded, though the field gets it rounded. With a centre of 6010.4 and 6020 typed,
  // `moveBy` gets 9.6, so the note lands on what was typed.
  const center = first && currentCenters(blobs).get(first.id);
  const isOff = disabled || !first;
  return (
    <fieldset className="mu-blob-settings" aria-label={tx('块参数')}>
      <PitchField
        {...(center !== undefined && { cents: Math.round(center) })}
        disabled={isOff}
        onChange={(cents) => center !== undefined && void view.moveBy(cents - center)}
      />
      <VcSlider
        k="steady"
        label={tx('漂移拉平')}
        min={0}
        max={100}
        step={5}
        value={Math.round((numberOf(ofFirst?.steady) ?? 0) * 100)}
        show={percentText}
        disabled={isOff}
        onCommit={(value) => view.steady(value / 100)}
      />
      {isRecorded && (
        <>
          <DialogNumberField
            label={tx('过渡')}
            unit="ms"
            min={0}
            max={1000}
            value={numberOf(ofFirst?.glideMs) ?? USUAL_GLIDE_MS}
            disabled={isOff}
            onChange={(glideMs) => glideMs !== null && void view.glide(glideMs)}
          />
          <DialogSelectField
            label={tx('变调方式')}
            value={ofFirst?.resynth ? 'resynth' : 'stretch'}
            disabled={isOff}
            options={[
              ['stretch', tx('音色跟着音高走')],
              ['resynth', tx('重合成，保留音色')],
            ]}
            onChange={(way) => void view.resynth(way === 'resynth')}
          />
        </>
      )}
    </fieldset>
  );
}
